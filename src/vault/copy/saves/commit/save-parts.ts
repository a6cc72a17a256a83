import { join } from 'node:path'
import { fileSize } from '../../../../base/files-and-folders.ts'
import { stagedFileIn, stagedSection } from '../../../engine/copy-status.ts'
import { kelmStream } from '../../../engine/kelm.ts'
import type { KelmResult } from '../../../engine/kelm-result.ts'
import type { CommitRun } from '../../../engine/output/commit-output.ts'
import { isListable, withPathList } from '../../../engine/path-args.ts'
import { stageAll, unstageAll } from '../../../engine/stage.ts'
import { LONG_WORK_MS } from '../../../engine/time-limits.ts'
import { holdSwapped } from '../../clashes/beside/held-out-of-saves.ts'
import { commitVersion, stageTargets } from './commit.ts'

/** A save of more than this is cut into parts. */
export const FILES_PER_SAVE = limitFrom('VELLORAN_FILES_PER_SAVE', 400_000)
export const BYTES_PER_SAVE = limitFrom('VELLORAN_BYTES_PER_SAVE', 100 * 1024 ** 3)

function limitFrom(variable: string, otherwise: number): number {
  const given = Number(process.env[variable])
  return given > 0 ? given : otherwise
}

/** How many saves were made, with the answer of the last that counts. */
type PartsRun = CommitRun & { parts: number }

/** Told before each part is saved. */
type PartsProgress = (part: number, of: number) => void

/** One save of everything staged, or several when there is very much of it. */
export async function commitMaybeInParts(
  root: string,
  message: string,
  files = 0,
  progress?: PartsProgress,
): Promise<PartsRun> {
  const inOne = async () => {
    const saved = await commitVersion(root, message, { offline: true, timeoutMs: LONG_WORK_MS })
    return { ...saved, parts: saved.ok ? 1 : 0 }
  }
  if (files <= FILES_PER_SAVE) return inOne()
  const staged = await readStagedTree(root)
  if (!staged.ok) {
    const why = staged.out.slice(-200)
    return { ok: false, out: `the staged files could not be read to save them in parts: ${why}`, parts: 0 }
  }
  const plan = planSaveParts(staged.tree, FILES_PER_SAVE, BYTES_PER_SAVE)
  return plan.length < 2 ? inOne() : commitParts(root, message, plan, progress)
}

async function readStagedTree(root: string): Promise<KelmResult & { tree: StagedTree }> {
  const { tree, line } = stagedTreeReader(path => fileSize(join(root, path)))
  const run = await kelmStream(root, ['status'], { offline: true, ceilingMs: LONG_WORK_MS, onLine: line })
  return { ...run, tree }
}

async function commitParts(
  root: string,
  message: string,
  plan: readonly string[][],
  progress?: PartsProgress,
): Promise<PartsRun> {
  await unstageAll(root)
  const commit = async (words: string) => {
    await holdSwapped(root)
    return commitVersion(root, words, { offline: true, timeoutMs: LONG_WORK_MS })
  }
  let last: PartsRun = { ok: false, out: 'Nothing staged', noSave: 'nothing new', parts: 0 }
  for (const [index, paths] of plan.entries()) {
    progress?.(index + 1, plan.length)
    const staged = await withPathList(paths, list => stageTargets(root, list))
    if (!staged.ok) return { ...staged, parts: last.parts }
    const saved = await commit(`${message} (part ${index + 1} of ${plan.length})`)
    if (saved.ok) last = { ...saved, parts: last.parts + 1 }
    else if (saved.noSave !== 'nothing new') return { ...saved, parts: last.parts }
  }
  // What no part held: deletions and moves among them.
  const staged = await stageAll(root)
  if (!staged.ok) return { ...staged, parts: last.parts }
  const rest = await commit(`${message} (the rest)`)
  if (rest.ok) return { ...rest, parts: last.parts + 1 }
  return rest.noSave === 'nothing new' ? last : { ...rest, parts: last.parts }
}

/** The paths of each part: whole folders where they fit, single files where they don't. */
export function planSaveParts(tree: StagedTree, fileLimit: number, byteLimit = Number.POSITIVE_INFINITY): string[][] {
  const parts: string[][] = []
  let files = 0
  let bytes = 0
  for (const unit of unitsOf(tree, '', fileLimit, byteLimit)) {
    // What no list can name comes with the rest.
    if (!isListable(unit.path)) continue
    if (parts.length === 0 || files + unit.files > fileLimit || bytes + unit.bytes > byteLimit) {
      parts.push([])
      files = 0
      bytes = 0
    }
    parts.at(-1)?.push(unit.path)
    files += unit.files
    bytes += unit.bytes
  }
  return parts
}

type Unit = { path: string; files: number; bytes: number }

function* unitsOf(tree: StagedTree, folder: string, fileLimit: number, byteLimit: number): Generator<Unit> {
  if (folder !== '' && tree.total <= fileLimit && tree.bytes <= byteLimit) {
    yield { path: folder.slice(0, -1), files: tree.total, bytes: tree.bytes }
    return
  }
  const files = tree.files.map((name, index) => ({ key: name, bytes: tree.sizes[index] ?? 0, below: undefined }))
  const folders = [...tree.dirs].map(([name, below]) => ({ key: `${name}/`, bytes: 0, below }))
  for (const entry of [...files, ...folders].sort((a, b) => (a.key < b.key ? -1 : 1))) {
    if (entry.below) yield* unitsOf(entry.below, folder + entry.key, fileLimit, byteLimit)
    else yield { path: folder + entry.key, files: 1, bytes: entry.bytes }
  }
}

/** A folder of staged files, with what lies below it. */
type StagedTree = {
  /** Files at or below it, and their bytes. */
  total: number
  bytes: number
  /** The names of its own files and their sizes, in one order. */
  files: string[]
  sizes: number[]
  dirs: Map<string, StagedTree>
}

export function treeOf(paths: Iterable<string>): StagedTree {
  const tree = emptyTree()
  for (const path of paths) addToTree(tree, path, 0)
  return tree
}

export function addToTree(tree: StagedTree, path: string, size: number): void {
  const folders = path.split('/')
  const name = folders.pop() as string
  let at = tree
  count(at, size)
  for (const folder of folders) {
    const below = at.dirs.get(folder) ?? emptyTree()
    at.dirs.set(folder, below)
    at = below
    count(at, size)
  }
  at.files.push(name)
  at.sizes.push(size)
}

function count(tree: StagedTree, size: number): void {
  tree.total++
  tree.bytes += size
}

function emptyTree(): StagedTree {
  return { total: 0, bytes: 0, files: [], sizes: [], dirs: new Map() }
}

/** A tree, and the reader that fills it from the lines of the engine's status as they come. */
export function stagedTreeReader(sizeOf: (path: string) => number): {
  tree: StagedTree
  line: (line: string) => void
} {
  const tree = emptyTree()
  const isStaged = stagedSection()
  const line = (text: string) => {
    const path = isStaged(text) ? stagedFileIn(text) : undefined
    if (path !== undefined) addToTree(tree, path, sizeOf(path))
  }
  return { tree, line }
}
