import { signal } from '@preact/signals'
import { useEffect } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { action } from '../state/button-action.ts'
import { Note, Refusal } from './refusal.tsx'

type Access = Awaited<ReturnType<typeof velloran.searchAccess>>

const access = signal<Access | undefined>()

/** Asks once what search may read on a Mac, which keeps some folders from all programs. */
export function SearchAccess() {
  useEffect(() => void choose(velloran.searchAccess), [])
  if (!access.value?.offer) return null
  return (
    <Note icon="folder">
      <span>
        <b>Desktop, Documents and Downloads</b> are left out until you allow it.
      </span>
      <button type="button" onClick={() => choose(velloran.searchAccessFullDisk)}>
        Allow everything…
      </button>
      <button type="button" onClick={() => choose(velloran.searchAccessFolders)}>
        Choose folders…
      </button>
      <button type="button" class="bare" onClick={() => choose(velloran.searchAccessDecline)}>
        Leave them out
      </button>
      <Refusal of={choose} />
    </Note>
  )
}

const choose = action(async (way: () => Promise<Access>) => void (access.value = await way()))
