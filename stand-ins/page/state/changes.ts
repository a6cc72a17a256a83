import { computed, signal } from '@preact/signals'
import { type ChangedFile, type Clash, type Save, type Standing, type Unsavable, velloran } from '../bridge.ts'
import { isNote, onDisk } from '../paths.ts'
import { isMe, nameIn } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { asCounted } from '../sort-and-find-names.ts'
import { messageOf } from './button-action.ts'
import { draft, writeDraft } from './drafts.ts'
import { onceMore } from './in-turn.ts'
import { told } from './just-done.ts'
import { project } from './place.ts'
import { current, ofProject, projects, refreshProjects, tellOf } from './projects.ts'
import { latest, newest, refreshTime } from './time-line.ts'
import { changedInPlace } from './typed-into-clash.ts'
import type { Version } from './version-content.ts'

/** What differs from the last save; undefined until it is known. */
export const changed = signal<ChangedFile[] | undefined>()
/** Whether no file was deleted since the last save, or all of them came back. */
export const isAllThere = computed(() => changed.value?.every(({ change }) => change !== 'D'))
/** A file that no save takes: it can't, the file's folder is switched off here, or it keeps what somebody typed into a clash. */
export type InNoSave = { path: string; why: Unsavable['why'] | 'outside' | 'kept' }
/** What somebody wrote and no save takes. Links are not missed in one, nor are projects that make saves of their own. */
export const unsavable = signal<InNoSave[]>([])
/** The earlier save that the folder is on; a terminal or an AI agent may have gone there. */
export const older = signal<Standing['older']>(null)
/** How a file is now, beside the save that the folder is on. */
export function nowTold(path: string): string {
  const isUnsaved = changed.value?.some(({ rel }) => rel === path) || unsavable.value.some(one => one.path === path)
  return isUnsaved ? 'not saved' : older.value ? `as in save ${older.value.on}` : 'as it was last saved'
}
/** The save from which the folder's changes are told. */
export const stoodOn = computed(() => {
  const on = older.value?.on
  return latest.value?.find(({ version, side }) => version === on && !side) ?? newest.value
})
/** Told where an older history took the place of this project's, which had saves that nobody else has. */
export const olderHistory = signal<string | undefined>()
/** Other lines than the one here with saves that are nowhere else, and this one where somebody deleted it. */
export const unsentLines = signal<Standing['unsent']>([])
export const clashes = signal<Clash[]>([])
/** Those of them at whose place newer text may lie than in the project, as where somebody types on. */
export const newerInPlace = signal<ReadonlySet<string>>(new Set())
/** Whether a terminal chose what the next save takes: until then, the project doesn't save by itself. */
export const isStaging = signal(false)
/** Whether a merge waits for the person, which keeps everything else from being saved. */
export const mergeWaits = signal(false)
/** Why the changes can't be told. */
export const unknown = signal<string | undefined>()
const DAMAGED = 'the history in the .quarn folder of this copy is damaged'
export const isDamaged = computed(() => unknown.value?.includes(DAMAGED) === true)
/** Whether there is no history to tell them from, nor to save into. */
export const isHistoryLost = computed(() => isDamaged.value || unknown.value?.includes('no repository') === true)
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
      const inPlace = await changedInPlace(at, open.open, status.ok ? status.files : [])
      return { status, open: open.open, inPlace, waits }
    },
    ({ status, open, inPlace, waits }) => {
      newerInPlace.value = inPlace
      clashes.value = [...open]
      mergeWaits.value = waits
      unknown.value = status.ok ? undefined : status.error
      // A folder that is gone has no changes either: that is told with the projects.
      if (!status.ok || status.files.length === 0 || current.peek()?.status === 'error') void refreshProjects()
      if (isHistoryLost.value) changed.value = undefined
      if (!status.ok) return
      const root = project.peek()!
      tellOf(root, ...status.told.map(sentence))
      isStaging.value = status.isStaging
      // What had come here need not be here any more.
      if (status.standing.older && !older.peek()) told.value = undefined
      older.value = status.standing.older
      olderHistory.value = status.olderHistory
      unsentLines.value = status.standing.unsent
      // A file in two versions counts as changed, too, and so do the versions that lie beside it for now.
      const isOfClash = (rel: string) =>
        open.some(({ path, beside }) => rel === path || rel.startsWith(`${path}~`) || beside.includes(rel))
      const kept = status.standing.heldOut.flatMap(({ path }) => (isOfClash(path) ? [] : path))
      const files = status.files.filter(({ rel }) => !isNote(rel) && !isOfClash(rel) && !kept.includes(rel))
      const named = files.map(({ from, ...file }): ChangedFile => withFormer(file, from))
      changed.value = asCounted(named, ({ rel }) => rel)
      // Whoever changes one again after it was saved wants that, too.
      const left = named.filter(({ rel }) => leftOut.peek().has(rel))
      if (left.length < leftOut.peek().size) leaveOut(left.map(({ rel }) => rel))
      const isListed = (rel: string) => projects.peek()?.projects.some(({ path }) => path === onDisk(root, rel))
      unsavable.value = [
        ...status.unsavable.filter(({ path, why }) => why !== 'link' && !(why === 'project' && isListed(path))),
        ...status.standing.outside.map(path => ({ path, why: 'outside' as const })),
        ...kept.map(path => ({ path, why: 'kept' as const })),
      ]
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
  older.value = null
  olderHistory.value = undefined
  unsentLines.value = []
}

/** A file that a save changed, or that was changed since the last one. */
export type Change = { path: string; change: 'A' | 'M' | 'D'; from?: string }

/** The file before and after the change; a side is missing where there was none. Without a save, after is now. */
export function versionsOf(
  { path, change, from = path }: Change,
  save: Save | undefined,
  base = save ? baseOf(save) : stoodOn.value?.signature,
) {
  const earlier: Version | undefined = change === 'A' || !base ? undefined : { path: from, save: base }
  const later: Version | undefined = change === 'D' ? undefined : { path, ...(save && { save: save.signature }) }
  return { earlier, later }
}

/** The save before. Where the person's own saves came together with others', what is new to them are the others'. */
function baseOf({ message, author, parents: [theirs, own] }: Save): string | undefined {
  return own && message === 'merge' && isMe(nameIn(author)) ? own : theirs
}

export async function filesOf(save: Save): Promise<Change[]> {
  const root = project.peek()!
  const { signature } = save
  const before = baseOf(save)
  // Only beside the save before does a file tell its former name; the first save has none.
  const answer = before
    ? await velloran.vaultVersionDiff(root, before, signature)
    : await velloran.vaultRevisionFileSizes(root, signature)
  if (!answer.ok) throw new Error(answer.error)
  const files = answer.files.filter(({ path }) => !isNote(path))
  return asCounted(files, ({ path }) => path).map(file => {
    const from = 'fromPath' in file ? file.fromPath : undefined
    return withFormer({ path: file.path, change: file.change === 'R' ? 'M' : file.change }, from)
  })
}

/** A file with its former name. One that was kept beside a clash until that was settled is new: nobody moved it. */
function withFormer<File extends { change: string }>(file: File, from: string | undefined) {
  if (from && isNote(from)) return { ...file, change: 'A' as const }
  return from ? { ...file, from } : file
}
