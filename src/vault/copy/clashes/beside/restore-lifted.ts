import { existsSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { fileSha256, sameBytes } from '../../../../base/file-sha256.ts'
import { fewAtATime, inSteps, pause } from '../../../../base/pause.ts'
import { recordedPidAlive } from '../../../../base/process-alive.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { type FileAt, keptTo } from '../../files/file-at.ts'
import { copyUnedited, fileStamp, moveInto, replaceUnedited } from '../../files/put-in-place.ts'
import { dropTmp, isScratch, tmpIn, withScratch } from '../../files/scratch.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { dropBesideCopy, placeInside } from './copies-beside.ts'
import { keepOrLeave, releaseKept } from './kept-copies.ts'
import { everyMarkedView, type MarkedView, passingText } from './marked-views.ts'
import { type ClashEntry, readSuperposed, type SuperpositionRecord } from './superposition-record.ts'
import { type PathSwap, readSwaps, type SwapsRecord, viewFilesOf, writeSwaps } from './swaps-record.ts'

/** Shows the lifted versions again, and ends the swaps of clashes that were settled meanwhile. */
export async function restoreLifted(root: string, lifted = NOTHING_LIFTED): Promise<void> {
  const open = readSuperposed(root).paths
  layCopiesAgain(root, lifted.copies)
  const unedited = await uneditedPaths(root, lifted.stamps)
  const views = await everyMarkedView(root)
  const isViewed = (path: string) => views.some(({ at }) => at === path)
  const shared = await sharedMeanwhile(root)
  const settled = await keptVersions(
    root,
    (path, swap) =>
      !open[path] && ((swap.at !== undefined && !swap.lifted) || isViewed(path)) && placeInside(root, path) !== null,
  )
  try {
    const swaps = readSwaps(root)
    const passing = new Map(Object.entries(swaps.paths).map(([path, swap]) => [path, passingText(root, path, swap)]))
    await pause()
    const record = readSuperposed(root)
    await inSteps(Object.entries(swaps.paths), ([path, swap]) => {
      // What others made a file of the project is no copy of ours any more.
      if (swap.beside) swap.beside = swap.beside.filter(copy => !shared.has(copy))
      const entry = record.paths[path]
      if (!entry) endSwap(root, path, swaps, views, record)
      else if (swap.lifted) showAgain(root, path, swap, entry, unedited.get(path))
    })
    for (const version of settled) showSettled(root, version, swaps, isViewed(version.path), passing.get(version.path))
    writeSwaps(root, swaps)
  } finally {
    dropTmp(...settled.map(({ scratch }) => scratch))
  }
}

export type LiftedSwaps = {
  /** What was put at each lifted path, as `fileStamp` sees it. */
  stamps: ReadonlyMap<string, string>
  /** Where the copies beside a clash wait. The run may bring a file to the same place. */
  copies: ReadonlyMap<string, string>
}

export const NOTHING_LIFTED: LiftedSwaps = { stamps: new Map(), copies: new Map() }

function layCopiesAgain(root: string, copies: LiftedSwaps['copies']): void {
  for (const [copy, place] of copies) {
    const isTaken = existsSync(join(root, copy))
    if (!isTaken) {
      moveInto(place, join(root, copy), false)
      releaseKept(root, [relative(root, place)])
    } else if (isScratch(place)) dropTmp(place)
    else
      console.warn(
        `[superposition] ${root}: ${copy} was edited here, and others made a file of that name: yours is kept as ${basename(place)}, a file of your own`,
      )
  }
}

/** The copies beside a clash in whose place a save holds a file by now. */
async function sharedMeanwhile(root: string): Promise<Set<string>> {
  const copies = Object.values(readSwaps(root).paths).flatMap(({ beside = [] }) => beside)
  const shared = await fewAtATime(copies, FILES_AT_ONCE, async copy => {
    const state = await withScratch(root, 'shared', scratch => keptTo(root, copy, scratch))
    return state === 'absent' ? [] : [copy]
  })
  return new Set(shared.flat())
}

/** Whether an engine run has versions lifted right now. What a dead process left lifted is shown again first. */
export async function filesMoving(root: string): Promise<boolean> {
  const swaps = readSwaps(root)
  if (!Object.values(swaps.paths).some(swap => swap.lifted)) return false
  if (swaps.lifter && recordedPidAlive(swaps.lifter.pid, swaps.lifter.at)) return true
  await restoreLifted(root)
  return false
}

/** The lifted paths whose file is still the one put there or a saved one, as it looked then: a version may be shown there again. */
async function uneditedPaths(root: string, stamps: LiftedSwaps['stamps']): Promise<Map<string, string>> {
  const unedited = new Map<string, string>()
  const lifted = Object.entries(readSwaps(root).paths).filter(([, swap]) => swap.lifted)
  await fewAtATime(lifted, FILES_AT_ONCE, async ([path]) => {
    await pause()
    const stamp = fileStamp(join(root, path))
    if (mergeWaitsAt(root, path)) return
    if (stamps.get(path) === stamp || (await savedHere(root, path))) unedited.set(path, stamp)
  })
  return unedited
}

/** The engine lays these beside a file that clashes; what is at the path then belongs to the merge. */
export function mergeWaitsAt(root: string, path: string): boolean {
  return ['~mine', '~theirs'].some(mark => existsSync(join(root, path + mark)))
}

/** An edit made while the saved version was at the path stays there, as a change of that version. */
function showAgain(root: string, path: string, swap: PathSwap, entry: ClashEntry, unedited: string | undefined): void {
  delete swap.lifted
  try {
    const shown = insideCopy(root, path, 'a superposed path')
    const place = entry.versions.some(version => version.at === swap.at) ? swap.at : undefined
    const aside = place && insideCopy(root, place, "a set-aside version's place")
    const putAgain = aside && unedited && existsSync(aside) && copyUnedited(root, aside, shown, unedited)
    if (putAgain || (aside && sameBytes(shown, aside))) return
    // A process that was killed while versions took turns there may have left another one than it noted.
    const other = entry.versions.find(({ at }) => at && sameBytes(shown, join(root, at)))?.at
    if (other) {
      swap.at = other
      return
    }
  } catch (error) {
    console.warn(`[superposition] ${root}: the swaps were not put back after the sync: ${(error as Error).message}`)
  }
  delete swap.at
}

function endSwap(
  root: string,
  path: string,
  swaps: SwapsRecord,
  views: MarkedView[],
  { settled = [] }: SuperpositionRecord,
): void {
  const swap = swaps.paths[path]!
  for (const { clash, at } of views)
    if (clash === path && at !== path)
      dropBesideCopy(root, at, passingText(root, path, swap, at) ?? undefined, path, swaps)
  for (const copy of swap.beside ?? []) dropBesideCopy(root, copy, swap.besideHash?.[copy], path, swaps)
  for (const file of viewFilesOf(path, swap)) dropBesideCopy(root, file, swap.viewed?.[file] ?? undefined, path, swaps)
  // The clash may only be out of sight, as on another branch or an earlier save.
  const { putAway } = swap
  delete swaps.paths[path]
  if (putAway && !settled.some(key => key.startsWith(`${putAway}|`))) swaps.paths[path] = { putAway }
}

/**
 * A version that could not be lifted, or a text with both between marked lines, must not be saved over what others settled
 * meanwhile. What we merged ourselves is nobody's text, unless they went on with it.
 */
function showSettled(
  root: string,
  { path, scratch, state }: KeptFile,
  swaps: SwapsRecord,
  isViewed: boolean,
  passing: string | null | undefined,
): void {
  const shown = join(root, path)
  for (let isShown = false; !isShown; ) {
    const seen = fileStamp(shown)
    if ((state === 'absent' && !isViewed) || sameBytes(shown, scratch)) return
    const isOurs = typeof passing === 'string' && fileSha256(shown) === passing
    if (!isOurs && existsSync(shown) && keepOrLeave(root, path, path, swaps) === path) return
    isShown = replaceUnedited(root, state === 'written' ? scratch : null, shown, isOurs ? seen : 'none')
  }
}

const FILES_AT_ONCE = 4

export type KeptFile = { path: string; scratch: string; state: Exclude<FileAt, 'failed'> }

/** The saved version of each swapped path that is wanted and can be read, in a scratch file. */
export async function keptVersions(
  root: string,
  wanted: (path: string, swap: PathSwap) => boolean,
): Promise<KeptFile[]> {
  const paths = Object.entries(readSwaps(root).paths).flatMap(([path, swap]) => (wanted(path, swap) ? [path] : []))
  const read = await fewAtATime(paths, FILES_AT_ONCE, async (path): Promise<KeptFile[]> => {
    const scratch = tmpIn(root, 'kept')
    const state = await keptTo(root, path, scratch)
    if (state !== 'failed') return [{ path, scratch, state }]
    dropTmp(scratch)
    return []
  })
  return read.flat()
}
