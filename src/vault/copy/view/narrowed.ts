import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isHash } from '../../../base/ids.ts'
import { readFields } from '../../../base/json-file.ts'
import { textsIn } from '../../../base/json-of.ts'
import { inSteps } from '../../../base/pause.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { DOT } from '../../engine/vault-paths.ts'
import { explicitRule, rulePathsOf } from '../../rules/view-lines.ts'
import { compileView } from '../../rules/view-matcher.ts'
import { diskHashes, savedHashes } from '../files/file-hashes.ts'
import { walkEntering } from './entering-view.ts'

/** `capped` tells that not every file could be looked at. */
type Leftovers = { files: string[]; capped: boolean }

/**
 * Files that an earlier narrowing left on disk where a widening brings files in, and that the copy's current save no
 * longer holds. They were left behind and not edited: their content is that of a save at which the view was narrowed.
 */
export async function staleLeftovers(root: string, oldMeaning: string[], newMeaning: string[]): Promise<Leftovers> {
  if (readNarrowed(root).length === 0) return { files: [], capped: false }
  const lines = [...oldMeaning, ...newMeaning]
  const scope = lines.every(explicitRule) ? rulePathsOf(lines).map(rule => rule.path) : undefined
  const views = { from: compileView(oldMeaning), to: compileView(newMeaning) }
  const { files, capped } = await walkEntering(root, views, scope)
  if (files.length === 0) return { files, capped }
  const held = await savedHashes(root, undefined, files)
  // Without the save's word every file would pass for one that it lacks.
  if (!held) return { files: [], capped: true }
  const [, missing] = await parted(files, file => held.has(file))
  const stale = await uneditedSince(root, missing)
  return { files: stale.sort(), capped }
}

/** Which of these files are still what they were in a save at which the view was narrowed. */
export async function uneditedSince(root: string, files: string[]): Promise<string[]> {
  const onDisk = await diskHashes(root, files)
  const unedited: string[] = []
  let open = files
  for (const save of readNarrowed(root).reverse()) {
    if (open.length === 0) break
    const hashes = await savedHashes(root, save, open)
    const [same, others] = await parted(open, file => {
      const hash = hashes?.get(file)
      return hash !== undefined && hash === onDisk.get(file)
    })
    unedited.push(...same)
    open = others
  }
  return unedited
}

/**
 * Which of these files the copy's save holds as every save did at which the view was narrowed. A copy that never had more
 * than now left nothing behind: whatever lies there its person wrote.
 */
export async function sameSinceNarrowing(root: string, files: string[]): Promise<string[]> {
  const now = await savedHashes(root, undefined, files)
  const narrowed = readNarrowed(root)
  let same = now ? files.filter(file => now.has(file)) : []
  for (const save of narrowed) {
    if (same.length === 0) break
    const then = await savedHashes(root, save, same)
    same = same.filter(file => then?.get(file) === now!.get(file))
  }
  return same
}

/** The files of which the test holds, and the others. */
async function parted(files: string[], test: (file: string) => boolean): Promise<[string[], string[]]> {
  const [those, others]: [string[], string[]] = [[], []]
  await inSteps(files, file => void (test(file) ? those : others).push(file))
  return [those, others]
}

const NARROWINGS_KEPT = 32

/** The saves at which the copy's view was narrowed, oldest first. */
export function readNarrowed(root: string): string[] {
  const { saves } = readFields(narrowedFile(root))
  return textsIn(saves)
    .map(save => save.toLowerCase())
    .filter(isHash)
}

/** Notes a narrowing, so that files it left on disk are recognised when the view widens again. */
export function recordNarrowed(root: string, save: string): void {
  const id = save.toLowerCase()
  if (!isHash(id)) return
  const saves = [...readNarrowed(root).filter(known => known !== id), id].slice(-NARROWINGS_KEPT)
  try {
    replaceFile(narrowedFile(root), JSON.stringify({ saves }))
  } catch (error) {
    console.warn(`[view] ${root}: the narrowing's save could not be recorded: ${(error as Error).message}`)
  }
}

export function clearNarrowed(root: string): void {
  rmSync(narrowedFile(root), { force: true })
}

function narrowedFile(root: string): string {
  return join(root, DOT, 'velloran-narrowed')
}
