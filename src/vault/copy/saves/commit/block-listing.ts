import { fewAtATime } from '../../../../base/few-at-a-time.ts'
import { isMergeableText } from '../../../../base/text-of-bytes.ts'
import type { ChangedFile } from '../../../history/project-status.ts'
import { blocksOf, type ChangeBlock } from '../../../rules/change-blocks.ts'
import { splitLines } from '../../../rules/match-lines.ts'
import { selectChanges } from './named-changes.ts'
import { savedAndWorking } from './saved-and-working.ts'
import { readParts } from './staging-file.ts'
import { stagedChanges } from './staging-list.ts'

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
