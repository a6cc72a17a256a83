import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { statAt } from '../../../../base/files-and-folders.ts'
import { flushToDiskSync } from '../../../../base/flush-to-disk.ts'
import { inSteps } from '../../../../base/pause.ts'
import { Refusal } from '../../../../base/refused.ts'
import { shellWord } from '../../../../base/shell-word.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { isMineId, myIdentityIds } from '../../../../install/author.ts'
import { copyInto, copyUnedited, exchange, fileStamp, replaceUnedited } from '../../files/put-in-place.ts'
import { dropTmp } from '../../files/scratch.ts'
import { type ClashEntry, type OtherVersion, readSuperposed } from './superposition-record.ts'
import { liveSwaps, type PathSwap, readSwaps, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * Puts another text at a clashing file's place, or none, and notes which version that is: the one set aside at `place`, else a
 * text of the project's own. What was typed into the version shown until then stays that version's. Where none was, a text
 * that no longer looks as `seen` stays instead, and the answer is false.
 *
 * The note says first that either may lie there: killed in between, no process leaves a text under another one's name.
 */
export function showThere(root: string, path: string, text: string | null, place?: string, seen = 'none'): boolean {
  keepShownEdits(root, [path])
  const before = readSwaps(root).paths[path] ?? {}
  const { at: shown, putAway: _, ...rest } = before
  const file = join(root, path)
  const stamp = fileStamp(file)
  const either = changingHands(root, path, place).paths[path]!
  try {
    if (shown) replaceShown(root, path, shown, text)
    else if (text === null || !replaceUnedited(root, text, file, seen)) {
      noteSwap(root, path, before)
      return false
    }
  } catch (error) {
    // With nobody at work on it, whoever looks next finds out what lies there.
    noteSwap(root, path, fileStamp(file) === stamp ? before : either)
    throw error
  }
  if (place === undefined) putOwnAway(root, path)
  else noteSwap(root, path, { ...rest, at: place })
  return true
}

/**
 * Notes that another text is just being put at a clashing file's place, the version set aside at `place` if any. Whoever
 * looks after this process died finds out from the text which one lies there.
 */
export function changingHands(root: string, path: string, place?: string): SwapsRecord {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path] ?? {}
  swaps.paths[path] = { ...swap, at: swap.at ?? place, lifted: true }
  writeSwaps(root, { ...swaps, lifter: { pid: process.pid, at: Date.now() } })
  return swaps
}

/** Notes that the person looks at the project's own text there: their version isn't shown again by itself. */
export function putOwnAway(root: string, path: string): void {
  const { at: _, lifted: __, ...rest } = readSwaps(root).paths[path] ?? {}
  const clash = readSuperposed(root).paths[path]
  const own = ownVersion(clash)
  if (clash) noteSwap(root, path, own ? { ...rest, putAway: own.save } : rest)
}

function noteSwap(root: string, path: string, swap: PathSwap): void {
  const swaps = readSwaps(root)
  swaps.paths[path] = swap
  writeSwaps(root, { ...swaps, lifter: undefined })
}

/** A clashing file's place may have become a folder since, with files of everybody's: no version may take it from them. */
export function refuseFolderThere(root: string, path: string): void {
  if (!statAt(join(root, path))?.isDirectory()) return
  const file = shellWord(path)
  throw new Refusal(
    `${path} is a folder now: \`quarn resolve both ${file}\` keeps the file beside it, \`quarn resolve kept ${file}\` the folder alone`,
  )
}

/** The last of a clash's versions that this person made and that is set aside. */
export function ownVersion(clash: ClashEntry | undefined, myIds = myIdentityIds()): OtherVersion | undefined {
  return clash?.versions.findLast(({ at, whoId }) => at && isMineId(whoId, myIds))
}

/** Keeps what was typed into the versions shown at these paths. Throws where it can't, so that nothing is written there. */
export function keepShownEdits(root: string, paths: readonly string[]): void {
  const { failed } = carrySwappedEdits(root, paths)
  const lost = paths.find(path => failed.has(path))
  if (lost !== undefined) throw new Error(`the edits at ${lost} could not be kept, so nothing was written there`)
}

type CarriedEdits = {
  /** Set-aside files that took up edits. */
  places: string[]
  /** Paths whose edits could not be kept: nothing may be written there. */
  failed: Set<string>
}

/** Writes what was edited in swapped-in versions into their set-aside files, at every path or at these. */
export function carrySwappedEdits(root: string, only?: readonly string[]): CarriedEdits {
  const carried: CarriedEdits = { places: [], failed: new Set() }
  for (const [path, swap] of Object.entries(liveSwaps(root).paths))
    if (only?.includes(path) !== false) carryFrom(root, path, swap, carried)
  return carried
}

/** The same with pauses, at every path. */
export async function carryInSteps(root: string): Promise<CarriedEdits> {
  const carried: CarriedEdits = { places: [], failed: new Set() }
  await inSteps(Object.entries(liveSwaps(root).paths), ([path, swap]) => carryFrom(root, path, swap, carried))
  return carried
}

function carryFrom(root: string, path: string, { at, lifted }: PathSwap, carried: CarriedEdits): void {
  if (!at || lifted) return
  try {
    if (carryEdit(root, path, at)) carried.places.push(at)
  } catch (error) {
    carried.failed.add(path)
    console.warn(
      `[superposition] ${root}: the edits at ${path} could not be kept in ${at}: ${(error as Error).message}`,
    )
  }
}

function carryEdit(root: string, path: string, place: string): boolean {
  if (!statAt(join(root, path))?.isFile() || sameBytes(join(root, path), join(root, place))) return false
  const shown = insideCopy(root, path, 'a superposed path')
  copyInto(root, shown, insideCopy(root, place, "a set-aside version's place"))
  return true
}

/** A merge has these paths: what lies there counts as the project's own text. Edits of versions shown there are kept first. */
export function stopShowing(root: string, paths: readonly string[]): void {
  keepShownEdits(root, paths)
  const swaps = readSwaps(root)
  const shown = paths.flatMap(path => swaps.paths[path] ?? []).filter(swap => swap.at)
  if (shown.length === 0) return
  for (const swap of shown) delete swap.at
  writeSwaps(root, swaps)
}

/**
 * A version that two people changed has marked lines in it, also where it is shown: they would pass for an edit of it. Shows the
 * text there that it is to have, before it has that. Answers a path at which somebody has typed since.
 */
export function showUnmarked(root: string, versions: readonly { from: string; to: string }[]): string | undefined {
  const texts = new Map(versions.map(({ from, to }) => [to, from]))
  const shown = Object.entries(liveSwaps(root).paths).flatMap(([path, { at = '' }]) => {
    const text = texts.get(at)
    if (text === undefined) return []
    return [{ path, place: insideCopy(root, path, 'a superposed path'), marked: join(root, at), text }]
  })
  return shown.find(({ place, marked, text }) => {
    const seen = fileStamp(place)
    if (!existsSync(place) || sameBytes(place, text)) return false
    return !sameBytes(place, marked) || !copyUnedited(root, text, place, seen)
  })?.path
}

/** Puts another text, or none, where a version is shown. What was typed there until the last moment stays that version's. */
export function replaceShown(root: string, path: string, place: string, from: string | null): void {
  const aside = insideCopy(root, place, "a set-aside version's place")
  if (from !== null) flushToDiskSync(from)
  // Once replaced, the text lies where the next command clears away, should this process be killed.
  carryEdit(root, path, place)
  const was = exchange(root, from, insideCopy(root, path, 'a superposed path'), false)
  if (was === undefined) return
  if (!sameBytes(was, aside)) copyInto(root, was, aside)
  dropTmp(was)
}
