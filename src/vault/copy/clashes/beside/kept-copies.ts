import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { lstatAt } from '../../../../base/files-and-folders.ts'
import { recordsWith } from '../../../../base/json-of.ts'
import { savedPlace } from '../../../../base/stored-path.ts'
import { noteForTurn, notesLeft } from '../../../turns/left-behind.ts'
import { moveInto } from '../../files/put-in-place.ts'
import { keptPath, numberedSibling } from './free-names.ts'
import { type KeptCopy, readSwaps, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * Gives a file with edits made here a name of the person's own, held out of saves until they save it by name. Throws
 * when it can't, so that nothing is written over it.
 */
export function keepAsOwn(root: string, edited: string, of: string, swaps: SwapsRecord, because: string): string {
  const path = keptPath(root, of)
  const own = { path, from: edited, of, at: Date.now() }
  noteKept(root, own)
  try {
    renameSync(savedPlace(root, edited), savedPlace(root, path))
  } catch (error) {
    throw new Error(`${edited} holds edits made here and could not be kept as ${path} (${(error as Error).message})`)
  }
  swaps.kept = [...(swaps.kept ?? []), own]
  console.warn(
    `[superposition] ${root}: ${edited} was edited here; ${because}, so it is kept as ${path}, a file of your own`,
  )
  return path
}

/** Keeps an edited file as the person's own, or leaves it where it is. */
export function keepOrLeave(root: string, edited: string, of: string, swaps: SwapsRecord): string {
  try {
    return keepAsOwn(root, edited, of, swaps, `${of} was settled`)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${(error as Error).message}; left as it is`)
    return edited
  }
}

/**
 * Keeps a text that a file held before next to it, as "notes.md.before-partial-save": no save takes it until somebody saves it
 * by name. An earlier one that lies there may be all that is left of somebody's text, and stays.
 */
export function keepTextBefore(root: string, text: string, of: string, what: string): string {
  const beside = `${of}.before-${what}`
  const path = lstatAt(join(root, beside)) ? numberedSibling(root, beside, new Set()) : beside
  const kept = { path, from: of, of, at: Date.now() }
  noteKept(root, kept)
  moveInto(text, join(root, path))
  addKept(root, [kept])
  return path
}

/** Puts copies on record, so that they are held out of saves. */
export function addKept(root: string, copies: readonly KeptCopy[]): void {
  const swaps = readSwaps(root)
  writeSwaps(root, { ...swaps, kept: [...(swaps.kept ?? []), ...copies] })
}

const KEPT = 'kept-copy'

/** Notes a copy before it is kept: whoever keeps several writes their record at the end, and a save would send them. */
export function noteKept(root: string, copy: KeptCopy): void {
  noteForTurn(root, KEPT, copy)
}

/** Puts copies on record whose keeper was killed before. */
export function recordKept(root: string): void {
  for (const { what, end } of notesLeft(root, KEPT)) {
    const [copy] = recordsWith<KeptCopy>([what], 'path', 'from', 'of')
    if (copy && !readSwaps(root).kept?.some(({ path }) => path === copy.path)) addKept(root, [copy])
    end()
  }
}

/** Kept copies that a save named are ordinary files from then on. */
export function releaseKept(root: string, paths: readonly string[]): void {
  const named = new Set(paths.map(path => path.replaceAll('\\', '/').toLowerCase()))
  const swaps = readSwaps(root)
  const kept = swaps.kept?.filter(copy => !named.has(copy.path.toLowerCase())) ?? []
  if (kept.length < (swaps.kept?.length ?? 0)) writeSwaps(root, { ...swaps, kept })
}
