import { computed, signal } from '@preact/signals'
import { type ChangedFile, type Clash, velloran } from '../bridge.ts'
import { action, messageOf } from './action.ts'
import { ofProject, onceMore } from './of-project.ts'
import { project } from './place.ts'
import { take } from './projects.ts'

/** What differs from the last save; undefined until it is known. */
export const changed = signal<ChangedFile[] | undefined>()
export const clashes = signal<Clash[]>([])
/** Why the changes can't be told. */
export const unknown = signal<string | undefined>()
/** The changed files that the next save leaves out. */
export const leftOut = signal<ReadonlySet<string>>(new Set())
export const ticked = computed(() => (changed.value ?? []).filter(({ rel }) => !leftOut.value.has(rel)))

export const refreshChanges = onceMore(() =>
  ofProject(
    async at => {
      const [status, open] = await Promise.all([velloran.vaultDirty(at), velloran.vaultSuperposed(at)]).catch(
        error => [{ ok: false as const, error: messageOf(error) }, { open: [] }] as const,
      )
      return { status, open: open.open }
    },
    ({ status, open }) => {
      clashes.value = [...open]
      unknown.value = status.ok ? undefined : status.error
      if (!status.ok) return
      // A file in two versions counts as changed, too.
      const inTwo = new Set(open.map(({ path }) => path))
      changed.value = status.files.filter(({ rel }) => !inTwo.has(rel))
    },
  ),
)

export function tick(paths: string[], on: boolean): void {
  const next = new Set(leftOut.peek())
  for (const path of paths) {
    if (on) next.delete(path)
    else next.add(path)
  }
  leftOut.value = next
}

export const message = signal('')

/** Saves the ticked files. `yes` saves even where most of the project's files are gone. */
export const save = action(async (yes?: boolean) => {
  const at = project.peek()
  const files = ticked.peek()
  if (at === undefined || files.length === 0) return undefined
  const all = files.length === changed.peek()?.length
  if (!all) {
    const staged = await stageOnly(
      at,
      files.map(({ rel }) => rel),
    )
    if (!staged.ok) return staged
  }
  const { saved, ...state } = await velloran.vaultSaveNow(at, message.peek().trim() || undefined, {
    all,
    yes: yes === true,
  })
  take(state)
  if (saved.ok) message.value = ''
  await refreshChanges()
  return saved
})

async function stageOnly(at: string, paths: string[]) {
  const emptied = await velloran.vaultUnstage(at, ['.'])
  return emptied.ok ? velloran.vaultStage(at, paths) : emptied
}

export function forgetChanges(): void {
  changed.value = undefined
  unknown.value = undefined
  clashes.value = []
  leftOut.value = new Set()
  message.value = ''
  save.forget()
}
