import { chmodSync, existsSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { statAt } from '../../../base/files-and-folders.ts'
import { mergeableTextAt } from '../../../base/mergeable-text.ts'
import { pause } from '../../../base/pause.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { needRoom } from '../../engine/free-space.ts'
import { commonAncestor } from '../../history/saves-apart.ts'
import { withAllKeptHome } from '../../never-share/keep-never-share.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { diff3Merge, type MergeLabels, type MergeResult } from '../../rules/three-way-merge.ts'
import { BUSY_SAVING, holdingCopy } from '../../turns/holding-copy.ts'
import { fileAt } from '../files/file-at.ts'
import { fileStamp } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { keepAsOwn } from './beside/kept-copies.ts'
import { passingText } from './beside/marked-views.ts'
import { filesMoving } from './beside/restore-lifted.ts'
import { carrySwappedEdits, refuseFolderThere, showThere } from './beside/shown-version.ts'
import { type ClashEntry, type OtherVersion, readSuperposed, refusedWords } from './beside/superposition-record.ts'
import { SOON_MS } from './beside/swap.ts'
import { readSwaps, writeSwaps } from './beside/swaps-record.ts'
import { lay, layBranch, layOther, noteViewed, type ThreeWayFiles, threeWayFiles } from './three-way-files.ts'

type ThreeWayView =
  | {
      ok: true
      path: string
      /** The files beside it; an empty text for a side that has none. */
      sides: { branch: string; other: string; base: string | null }
      /** The path now holds the merged text, with markers where the sides disagree. */
      merged: boolean
      conflicts?: number
      /** The save both sides come from. */
      base: string | null
      /** Whether the branch's version is the file as it stood here or the one of the copy's save. */
      branchFrom: 'path' | 'tip'
    }
  | { ok: false; error: string }

const BUSY: ThreeWayView = { ok: false, error: BUSY_SAVING }

/** Lays both versions of a clashing file and the text they come from beside it, and merges text onto its path. */
export async function resolveThree(
  root: string,
  path: string,
  options: { maker?: string | undefined } = {},
): Promise<ThreeWayView> {
  try {
    await awaitOurPush(root)
    const named = pathInProject(path)
    const viewed = () => withAllKeptHome(root, () => view(root, named, options.maker))
    return (await holdingCopy<ThreeWayView>(root, viewed, SOON_MS)) ?? BUSY
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

async function view(root: string, path: string, maker: string | undefined): Promise<ThreeWayView> {
  const { entry, version } = sidesOf(root, path, maker)
  const file = insideCopy(root, path, 'a superposed path')
  if (await filesMoving(root)) return BUSY
  refuseFolderThere(root, path)
  await needRoom(root)
  carrySwappedEdits(root)

  const seen = fileStamp(file)
  const shown = readSwaps(root).paths[path]
  const branchFrom = !shown?.at && existsSync(file) ? 'path' : 'tip'
  const files = threeWayFiles(root, path, version)
  // What an earlier view merged onto the path is no version of its own: the branch's lies beside it since then.
  const viewedBefore = branchFrom === 'path' && fileSha256(file) === shown?.viewed?.[path]
  const branch = viewedBefore ? existsSync(join(root, files.branch)) : await layBranch(root, path, files, branchFrom)
  const other = await layOther(root, path, files, version)
  const ancestor = version.base ?? (await commonAncestor(root, entry.kept.save, version.save))
  const base = await lay(root, path, files.base, async scratch => {
    if (ancestor) await fileAt(root, path, ancestor, scratch)
    return true
  })

  const labels = {
    ours: `branch (${entry.kept.by})`,
    base: ancestor ? `base ${ancestor.slice(0, 12)}` : 'base (none found)',
    theirs: version.by,
  }
  const merged = branch && other ? await mergedView(root, files, labels) : undefined
  await pause()
  if (merged) showMerged(root, path, merged.text, seen)
  return {
    ok: true,
    path,
    sides: {
      branch: branch ? join(root, files.branch) : '',
      other: other ? join(root, files.other) : '',
      base: base ? join(root, files.base) : null,
    },
    merged: merged !== undefined,
    ...(merged ? { conflicts: merged.conflicts } : {}),
    base: ancestor,
    branchFrom,
  }
}

function sidesOf(root: string, path: string, maker: string | undefined): { entry: ClashEntry; version: OtherVersion } {
  const record = readSuperposed(root)
  const entry = record.paths[path]
  if (!entry)
    throw new Error(
      refusedWords(record, path) ??
        `${path} is not in superposition: \`quarn swap ${shellWord(basename(root))}\` lists what is`,
    )
  const version = maker === undefined ? entry.versions[0] : entry.versions.find(({ by }) => by === maker)
  if (!version) throw new Error(`no version of ${path} by ${maker}: ${entry.versions.map(({ by }) => by).join(', ')}`)
  if (version.at) insideCopy(root, version.at, "a set-aside version's place")
  return { entry, version }
}

function showMerged(root: string, path: string, text: string, seen: string): void {
  const file = join(root, path)
  const edited = `${path} was edited just now: ask again`
  if (fileStamp(file) !== seen) throw new Error(edited)
  keepOwnLines(root, path)
  const scratch = tmpIn(root, 'merged')
  try {
    writeFileSync(scratch, text)
    const there = statAt(file)
    if (there) chmodSync(scratch, there.mode)
    // No save takes both versions between marked lines, also when this process is killed just now.
    noteViewed(root, path, path, fileSha256(scratch))
    if (!showThere(root, path, scratch, undefined, fileStamp(file))) throw new Error(edited)
  } finally {
    dropTmp(scratch)
  }
}

/** An earlier view's text goes again, but for lines that the person took out of their version beside it. */
function keepOwnLines(root: string, path: string): void {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path]
  if (!swap?.viewed?.[path] || fileSha256(join(root, path)) !== swap.viewed[path] || passingText(root, path, swap))
    return
  keepAsOwn(root, path, path, swaps, 'a new view takes its place')
  writeSwaps(root, swaps)
}

/** The three texts of a view merged; nothing when a side is missing or is no text, or they lie too far apart. */
async function mergedView(root: string, files: ThreeWayFiles, labels: MergeLabels): Promise<MergeResult | undefined> {
  const ours = mergeableTextAt(join(root, files.branch))
  const theirs = mergeableTextAt(join(root, files.other))
  const base = existsSync(join(root, files.base)) ? mergeableTextAt(join(root, files.base)) : ''
  if (ours === null || theirs === null || base === null) return undefined
  return diff3Merge(base, ours, theirs, labels)
}
