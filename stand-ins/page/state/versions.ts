import { computed, effect, signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { messageOf } from './action.ts'
import { file, project } from './place.ts'
import { newest, shown } from './time.ts'

type Told = Awaited<ReturnType<typeof velloran.vaultFileHistory>>[number]
/** A save that changed the file, with the path that the file had then. */
type Past = Told & { path: string }

/** The saves that changed the chosen file, newest first; undefined while they load. */
export const past = signal<Past[] | undefined>()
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
    past.value = undefined
    isAlone.value = false
    return
  }
  const isStill = () => root === project.peek() && path === file.peek()
  velloran.vaultFileHistory(root, path).then(
    found => isStill() && (past.value = withPaths(found, path)),
    error => isStill() && (pastUnknown.value = messageOf(error)),
  )
})
effect(() => {
  void file.value
  past.value = undefined
  pastUnknown.value = undefined
  pair.value = {}
})

/** Versions are compared with the one before where nobody chose another. */
export const compared = computed(() => {
  const saves = past.value ?? []
  const { earlier = saves[0]?.signature, later } = pair.value
  return { earlier: saves.find(isOf(earlier)), later: saves.find(isOf(later)) }
})

export const isOf = (signature: string | undefined) => (one: Past) => one.signature === signature

/** One version of the file earlier or later, beside the one that stands. */
export function stepAlone(by: 'earlier' | 'later'): void {
  const saves = past.peek() ?? []
  const here = saves.findIndex(isOf(compared.peek().earlier?.signature))
  const next = saves[here + (by === 'earlier' ? 1 : -1)]
  if (next) pair.value = { ...pair.peek(), earlier: next.signature }
}

/** The version of the chosen file before the one that the save looked at made. */
export const before = computed(() => {
  const saves = past.value ?? []
  const save = shown.value
  return save ? saves[saves.findIndex(isOf(save.signature)) + 1] : saves[0]
})

function withPaths(saves: readonly Told[], now: string): Past[] {
  let path = now
  return saves.map(save => {
    const one = { ...save, path }
    path = save.fromPath ?? path
    return one
  })
}
