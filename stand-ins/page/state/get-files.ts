import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { action, actionHere } from './button-action.ts'
import { refreshChanges } from './changes.ts'
import { asideTold } from './just-done.ts'
import { ofProject, onceMore, tellOf } from './of-project.ts'
import { project } from './place.ts'
import { current } from './projects.ts'

/** Set while the copy here has the project's history and none of its files: how much there is to get. */
export const toGet = signal<{ bytes: number | null } | undefined>()

export const refreshHoldings = onceMore(async () => {
  toGet.value = undefined
  if (!current.peek()?.vaultAt) return
  await ofProject(
    at => velloran.vaultCopyHolds(at),
    found => void (toGet.value = found.ok && found.none ? { bytes: found.toGet } : undefined),
  )
})

/** Brings the files of the newest save here. `yes` does so whatever they weigh. */
export const getFiles = actionHere(async (yes?: boolean) => {
  const at = project.peek()!
  const answer = await velloran.vaultTakeDownload(at, { kind: 'latest' }, { yes: yes === true })
  await Promise.all([refreshHoldings(), refreshChanges()])
  tellOf(at, asideTold(answer))
  return answer
})

/** Brings one file or folder here that lies only in the cloud. */
export const getHere = action(async (path: string) => {
  const at = project.peek()!
  const answer = await velloran.vaultGetPaths(at, [path], {})
  tellOf(at, asideTold(answer))
  return answer
})
