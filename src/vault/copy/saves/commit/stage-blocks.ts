import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { statAt } from '../../../../base/files-and-folders.ts'
import { isMergeableText } from '../../../../base/mergeable-text.ts'
import { fewAtATime } from '../../../../base/pause.ts'
import { readPosition } from '../../../history/position.ts'
import type { ChangedFile } from '../../../history/project-status.ts'
import { blocksForLines, blocksOf, type ChangeBlock } from '../../../rules/change-blocks.ts'
import { splitLines } from '../../../rules/match-lines.ts'
import { fileAt } from '../../files/file-at.ts'
import { dropTmp, tmpIn } from '../../files/scratch.ts'
import { nameKey, selectChanges } from './named-changes.ts'
import { readParts, readPick, readPickState, stagedChanges, tellStaged, writePick } from './staging-list.ts'

/** Each file's saved version is an engine run of its own. */
const READS_AT_ONCE = 6

/** One changed file with its change blocks. */
export type FileBlocks = {
  path: string
  change: string
  blocks: ChangeBlock[]
  /** All of it, nothing, or the ids of the blocks chosen. */
  staged: 'all' | 'none' | string[]
  binary?: true
  tooDifferent?: true
}

type BlockListing = { ok: true; files: FileBlocks[] } | { ok: false; files: []; error: string }

type BlockOptions = {
  /** Only what is staged: of a file staged in part, only its chosen blocks. */
  staged?: boolean
}

/** The change blocks of a project's changed files, or of those that the names select; staged files first. */
export async function diffBlocksQuiet(
  root: string,
  names: readonly string[] = [],
  options: BlockOptions = {},
): Promise<BlockListing> {
  const changes = await stagedChanges(root)
  if (!changes.ok) return { ok: false, files: [], error: changes.error }
  const changed = [...changes.staged, ...(options.staged ? [] : changes.unstaged)]
  const listed = names.length > 0 ? await onlyNamed(changed, names) : changed
  const isStaged = new Set(changes.staged)
  const files = await fewAtATime(listed, READS_AT_ONCE, async file => {
    if (!isStaged.has(file)) return fileBlocks(file, 'none')
    const chosen = readParts(file.root)[file.rel]?.ids
    const blocks = await fileBlocks(file, chosen ?? 'all')
    if (!options.staged || !chosen) return blocks
    return { ...blocks, blocks: blocks.blocks.filter(block => chosen.includes(block.id)) }
  })
  return { ok: true, files }
}

async function onlyNamed(changed: readonly ChangedFile[], names: readonly string[]): Promise<ChangedFile[]> {
  const { byRoot } = await selectChanges(changed, names)
  const wanted = new Map([...byRoot].map(([folder, paths]) => [folder, new Set(paths)]))
  return changed.filter(file => wanted.get(file.root)?.has(file.rel))
}

async function fileBlocks(file: ChangedFile, staged: FileBlocks['staged']): Promise<FileBlocks> {
  const listed: FileBlocks = { path: file.rel, change: file.change, blocks: [], staged }
  const texts = await savedAndWorking(file.root, file.rel, file.change)
  if (!texts.ok) return listed
  if (!isMergeableText(texts.saved) || !isMergeableText(texts.working)) return { ...listed, binary: true }
  const cut = await blocksOf(texts.saved.toString(), texts.working.toString())
  return cut ? { ...listed, blocks: cut.blocks } : { ...listed, tooDifferent: true }
}

type BlockText =
  | { ok: true; path: string; block: ChangeBlock; removed: string[]; added: string[] }
  | { ok: false; path?: string; error: string }

/** Every line of one change block. */
export async function blockTextQuiet(root: string, rel: string, id: string): Promise<BlockText> {
  const listing = await diffBlocksQuiet(root, [rel])
  const file = listing.files[0]
  if (!file) return { ok: false, error: listing.ok ? `${rel} has no changes` : listing.error }
  const { path, change, blocks } = file
  const block = blocks.find(one => one.id === id)
  if (!block) {
    const ids = blocks.map(one => one.id).join(', ') || 'none'
    return { ok: false, path, error: `${path} has no block ${id} now (its blocks: ${ids})` }
  }
  const texts = await savedAndWorking(root, path, change)
  if (!texts.ok) return { ok: false, path, error: texts.error }
  const removed = splitLines(texts.saved.toString()).slice(block.oldStart - 1, block.oldStart - 1 + block.oldLines)
  const added = splitLines(texts.working.toString()).slice(block.newStart - 1, block.newStart - 1 + block.newLines)
  return { ok: true, path, block, removed, added }
}

/** What to stage of a file: all of it, nothing, change blocks by id, or the blocks that meet line ranges. */
export type PickChoice = 'all' | 'none' | readonly string[] | { lines: string }

type PickAnswer =
  | { ok: true; staged: StagedPick[]; refused: { path: string; why: string }[] }
  | { ok: false; staged: []; refused: []; error: string }

type StagedPick = { path: string; blocks: 'all' | number }

/** Puts single change blocks of files on the staging list, or takes them off. */
export async function stagePick(
  root: string,
  choices: Readonly<Record<string, PickChoice>>,
  options: { unstage?: boolean } = {},
): Promise<PickAnswer> {
  const listing = await diffBlocksQuiet(root, Object.keys(choices))
  if (!listing.ok) return { ok: false, staged: [], refused: [], error: listing.error }
  const revision = (await readPosition(root).catch(() => null))?.revision ?? ''
  const staged: StagedPick[] = []
  const refused: { path: string; why: string }[] = []
  for (const [name, choice] of Object.entries(choices)) {
    const file = listing.files.find(one => nameKey(one.path) === nameKey(name))
    const chosen = file ? chosenBlocks(root, file, choice, options.unstage === true) : { why: 'not changed' }
    if ('why' in chosen) refused.push({ path: name, why: chosen.why })
    else if (file) staged.push(...rewritePick(root, file, chosen.blocks, revision))
  }
  await tellStaged(root)
  return { ok: true, staged, refused }
}

type Chosen = { blocks: 'all' | 'none' | string[] } | { why: string }

/** Which of a file's blocks are staged once the choice is made. */
function chosenBlocks(root: string, file: FileBlocks, choice: PickChoice, unstage: boolean): Chosen {
  // Read afresh for each file: the entry before may have changed the list.
  const { paths, parts = {} } = readPickState(root)
  const isStaged = paths.includes(file.path)
  if (choice === 'all') return { blocks: unstage ? 'none' : 'all' }
  if (choice === 'none') return { blocks: unstage && isStaged ? 'all' : 'none' }
  if (file.binary) return { why: 'a binary file has no blocks to choose: stage it whole' }
  if (file.tooDifferent) return { why: 'too different to split into blocks: stage it whole' }

  const present = file.blocks.map(block => block.id)
  const ids = chosenIds(file, choice)
  if (!ids) return { why: `a line range like "10-40,88-95" or block ids, got ${JSON.stringify(choice)}` }
  const missing = ids.filter(id => !present.includes(id))
  if (missing.length > 0)
    return { why: `no block ${missing.join(', ')} now (it changed since it was listed): list its blocks again` }

  const chosen = new Set(isStaged ? (parts[file.path]?.ids ?? present) : [])
  for (const id of ids) unstage ? chosen.delete(id) : chosen.add(id)
  const blocks = present.filter(id => chosen.has(id))
  if (blocks.length === 0) return { blocks: 'none' }
  return { blocks: blocks.length === present.length ? 'all' : blocks }
}

function chosenIds(file: FileBlocks, choice: unknown): string[] | undefined {
  if (Array.isArray(choice)) return choice.map(String)
  const lines = (choice as { lines?: unknown } | null)?.lines
  return typeof lines === 'string' ? blocksForLines(file.blocks, lines) : undefined
}

function rewritePick(
  root: string,
  { path }: FileBlocks,
  blocks: 'all' | 'none' | string[],
  revision: string,
): StagedPick[] {
  const others = readPick(root).filter(other => other !== path)
  if (blocks === 'none') writePick(root, others)
  else writePick(root, [...others, path], { [path]: blocks === 'all' ? null : { revision, ids: blocks } })
  return blocks === 'none' ? [] : [{ path, blocks: blocks === 'all' ? 'all' : blocks.length }]
}

type SavedAndWorking = { ok: true; saved: Buffer; working: Buffer } | { ok: false; error: string }

/** A changed file's bytes at a save, by default the copy's own, and on disk; a side that lacks the file is empty. */
export async function savedAndWorking(
  root: string,
  rel: string,
  change: string,
  at?: string,
): Promise<SavedAndWorking> {
  const save = change.startsWith('A') ? undefined : (at ?? (await readPosition(root).catch(() => null))?.revision)
  const scratch = tmpIn(root, 'blocks')
  try {
    const saved = save ? await fileAt(root, rel, save, scratch) : 'absent'
    if (saved === 'failed') return { ok: false, error: `the saved version of ${rel} could not be read` }
    return {
      ok: true,
      saved: saved === 'written' ? readFileSync(scratch) : Buffer.alloc(0),
      working: bytesOnDisk(join(root, rel)),
    }
  } catch (error) {
    return { ok: false, error: `${rel} could not be read: ${(error as Error).message}` }
  } finally {
    dropTmp(scratch)
  }
}

/** A pipe in its place is no file, and reading it would not end. */
function bytesOnDisk(file: string): Buffer {
  return statAt(file)?.isFile() ? readFileSync(file) : Buffer.alloc(0)
}
