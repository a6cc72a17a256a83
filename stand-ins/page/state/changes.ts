import { computed, signal } from '@preact/signals'
import { type ChangedFile, type Clash, type Unheld, velloran } from '../bridge.ts'
import { isNote, onDisk } from '../paths.ts'
import { asCounted } from '../sort-and-find-names.ts'
import { messageOf } from './button-action.ts'
import { draft, writeDraft } from './drafts.ts'
import { ofProject, onceMore } from './of-project.ts'
import { project } from './place.ts'
import { current, projects, refreshProjects } from './projects.ts'
import { refreshTime } from './time-line.ts'

/** What differs from the last save; undefined until it is known. */
export const changed = signal<ChangedFile[] | undefined>()
/** What somebody wrote and no save takes. Links are not missed in one, nor are projects that make saves of their own. */
export const unsavable = signal<Unheld[]>([])
export const clashes = signal<Clash[]>([])
/** Whether a terminal chose what the next save takes: until then, the project doesn't save by itself. */
export const isStaging = signal(false)
/** Whether a merge waits for the person, which keeps everything else from being saved. */
export const mergeWaits = signal(false)
/** Why the changes can't be told. */
export const unknown = signal<string | undefined>()
// Writing the message changes the drafts, and not this.
const out = computed(() => draft('left out') || '[]')
/** The changed files that the next save leaves out: as much a part of what was begun as its message. */
export const leftOut = computed<ReadonlySet<string>>(() => new Set(JSON.parse(out.value)))
export const ticked = computed(() => (changed.value ?? []).filter(({ rel }) => !leftOut.value.has(rel)))

export const refreshChanges = onceMore(() =>
  ofProject(
    async at => {
      // It answers once nothing is in the middle of a merge: the others would tell of files half done.
      const waits = await velloran.vaultWaitingMerge(at).catch(() => false)
      const asked = [velloran.vaultDirty(at), velloran.vaultSuperposed(at)] as const
      const [status, open] = await Promise.all(asked).catch(
        error => [{ ok: false as const, error: messageOf(error) }, { open: [] }] as const,
      )
      // Its sides are shown as the saves have them.
      const isNew = ({ path, kept }: Clash) =>
        !clashes.peek().some(one => one.path === path && one.kept.save === kept.save)
      // What was just saved is shown in its save: until that is known, the one before would be.
      const isSaved = status.ok && status.files.length === 0 && !!changed.peek()?.length
      if (isSaved || open.open.some(isNew)) await refreshTime()
      return { status, open: open.open, waits }
    },
    ({ status, open, waits }) => {
      clashes.value = [...open]
      mergeWaits.value = waits
      unknown.value = status.ok ? undefined : status.error
      // A folder that is gone has no changes either: that is told with the projects.
      if (!status.ok || status.files.length === 0 || current.peek()?.status === 'error') void refreshProjects()
      if (!status.ok) return
      const root = project.peek()!
      isStaging.value = status.isStaging
      // A file in two versions counts as changed, too, and so do the versions that lie beside it for now.
      const isOfClash = (rel: string) =>
        open.some(({ path, beside }) => rel === path || rel.startsWith(`${path}~`) || beside.includes(rel))
      const files = status.files.filter(({ rel }) => !isNote(rel) && !isOfClash(rel))
      // What was kept beside a settled clash is a new file now, and not one that somebody moved.
      const told = files.map(({ from, ...file }): ChangedFile => {
        if (from && isNote(from)) return { ...file, change: 'A' }
        return from ? { ...file, from } : file
      })
      changed.value = asCounted(told, ({ rel }) => rel)
      // Whoever changes one again after it was saved wants that, too.
      const left = told.filter(({ rel }) => leftOut.peek().has(rel))
      if (left.length < leftOut.peek().size) leaveOut(left.map(({ rel }) => rel))
      const isListed = (rel: string) => projects.peek()?.projects.some(({ path }) => path === onDisk(root, rel))
      unsavable.value = status.unheld.filter(
        ({ path, why }) => why !== 'link' && !(why === 'project' && isListed(path)),
      )
    },
  ),
)

export function tick(paths: string[], on: boolean): void {
  const next = new Set(leftOut.peek())
  for (const path of paths) {
    if (on) next.delete(path)
    else next.add(path)
  }
  leaveOut(next)
}

function leaveOut(paths: Iterable<string>): void {
  writeDraft('left out', JSON.stringify([...paths]))
}

export function forgetChanges(): void {
  changed.value = undefined
  unsavable.value = []
  unknown.value = undefined
  clashes.value = []
  mergeWaits.value = false
  isStaging.value = false
}
