import { kelmStream } from '../engine/kelm.ts'
import { type Unsaved, unsavedOf } from '../engine/output/diff-output.ts'

const DIFF_MS = 600_000

/** The files that differ from the save a copy stands on; nothing when they can't be read. */
export async function unsavedHere(root: string): Promise<Unsaved[] | undefined> {
  const files: Unsaved[] = []
  const onLine = (line: string) => files.push(...unsavedOf(line))
  const run = await kelmStream(root, ['--json', 'diff'], {
    offline: true,
    ceilingMs: DIFF_MS,
    viaResident: true,
    onLine,
  })
  return run.ok ? files : undefined
}

/** Where moved files were: a save that took only their new places would end their history, and leave the old ones. */
export async function formerPlaces(root: string, paths: readonly string[]): Promise<string[]> {
  const named = new Set(paths)
  const unsaved = (await unsavedHere(root)) ?? []
  return unsaved.flatMap(file => (file.from !== undefined && named.has(file.rel) ? [file.from] : []))
}
