import { computed, effect, signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { onDisk } from '../paths.ts'
import { messageOf } from './button-action.ts'
import { changed, filesOf } from './changes.ts'
import { choose, file, project, screen } from './place.ts'
import { at, newest, saveOf, shown, step } from './time-line.ts'

type Told = Awaited<ReturnType<typeof velloran.vaultFileHistory>>[number]
/** A version of the file, with the path that the file had then. */
type Past = Pick<Told, 'signature' | 'version' | 'date' | 'change'> &
  Partial<Pick<Told, 'author' | 'by' | 'agent' | 'agentName' | 'fromPath' | 'aside'>> & { path: string }

/** The saves that changed the chosen file, newest first, also on the lines that were merged; undefined while they load. */
export const changes = signal<Past[] | undefined>()
/** Those whose version the project had: a clash may have set a newer one aside. */
export const stood = computed(() => changes.value?.filter(({ aside }) => !aside))
/** Whether a save left nothing at the file's place: it was deleted, or has another name since. */
const tookAway = ({ change, fromPath }: Pick<Past, 'change' | 'fromPath'>) =>
  change.startsWith('D') || (change.startsWith('R') && !fromPath)
/** Whether the chosen file was deleted or moved, and is not there now. */
export const isGone = computed(() => {
  const now = changed.value?.find(({ rel }) => rel === file.value)
  const last = now ?? stood.value?.[0]
  return last !== undefined && tookAway(last)
})
/** The last version of the chosen file where it is gone. */
export const lastOfGone = computed(() => (isGone.value ? stood.value?.find(one => !tookAway(one)) : undefined))

/** Where the chosen file is now that a save moved or renamed. */
export async function whereSince(): Promise<string | undefined> {
  const [moved] = stood.peek() ?? []
  if (!moved?.change.startsWith('R') || moved.fromPath) return undefined
  const save = await saveOf(project.peek()!, moved.signature, moved.version)
  return save && (await filesOf(save)).find(({ from }) => from === moved.path)?.path
}

/** Some programs save by renaming a file and writing it anew. */
const SETTLED_MS = 500

// Whoever renames the file that they look at goes on looking at it.
effect(() => {
  const before = file.peek()
  const next = changed.value?.find(({ from }) => from && from === before)
  // An earlier save has it under the name that it had then.
  if (!next || shown.value) return
  const soon = setTimeout(() => file.peek() === before && screen.peek() !== 'talk' && choose(next.rel), SETTLED_MS)
  return () => clearTimeout(soon)
})
export const pastUnknown = signal<string | undefined>()
/** Whether one steps through the versions of the chosen file alone. */
export const isAlone = signal(false)
/** The two that are then compared, by their save; the later one is the file as it is now where it names none. */
export const pair = signal<{ earlier?: string; later?: string }>({})

effect(() => {
  const [root, path] = [project.value, file.value]
  // A new save may be one of this file.
  void newest.value?.signature
  if (root === undefined || path === undefined) {
    changes.value = undefined
    isAlone.value = false
    return
  }
  const isStill = () => root === project.peek() && path === file.peek()
  // By its place on the disk, a file is known that was deleted, too.
  velloran.vaultFileHistory(root, onDisk(root, path)).then(
    found => isStill() && (changes.value = withPaths(found, path)),
    error => isStill() && (pastUnknown.value = messageOf(error)),
  )
})
effect(() => {
  void file.value
  changes.value = undefined
  pastUnknown.value = undefined
  pair.value = {}
})

/** Versions are compared with the one before where nobody chose another. */
export const compared = computed(() => {
  const [saves, own] = [changes.value ?? [], stood.value ?? []]
  // The last version is the file itself, unless that was changed since.
  const isChanged = changed.value?.some(({ rel }) => rel === file.value)
  const { earlier = (own[isChanged ? 0 : 1] ?? own[0])?.signature, later } = pair.value
  return { earlier: saves.find(isOf(earlier)), later: saves.find(isOf(later)) }
})

const isOf = (signature: string | undefined) => (one: Past) => one.signature === signature

type Way = 'earlier' | 'later'

/** One save earlier or later, or one version of the chosen file, beside the one that stands. */
export function move(by: Way): void {
  const next = isAlone.peek() && nextAlone(by)
  if (!isAlone.peek()) step(by)
  else if (next) pair.value = { ...pair.peek(), earlier: next.signature }
}

export function mayMove(by: Way): boolean {
  if (isAlone.value) return nextAlone(by) !== undefined
  return by === 'later' ? at.value !== undefined : at.value?.parents.length !== 0
}

function nextAlone(by: Way): Past | undefined {
  const saves = changes.value ?? []
  const here = saves.findIndex(isOf(compared.value.earlier?.signature))
  return saves[here + (by === 'earlier' ? 1 : -1)]
}

/** The version of the chosen file before the one that the save looked at made. */
export const before = computed(() => {
  const saves = changes.value ?? []
  const save = shown.value
  const here = save ? saves.findIndex(isOf(save.signature)) : -1
  // Of a file with very many versions only the latest are told, and of one that was set aside not what it began from.
  if (save && (here < 0 || saves[here]?.aside)) return undefined
  return saves.slice(here + 1).find(({ aside }) => !aside)
})

function withPaths(saves: readonly Told[], now: string): Past[] {
  let path = now
  return saves.map(save => {
    const one = { ...save, path }
    path = save.fromPath ?? path
    return one
  })
}
