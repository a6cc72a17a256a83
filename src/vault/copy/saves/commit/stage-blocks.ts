import { readPosition } from '../../../history/position.ts'
import { blocksForLines } from '../../../rules/change-blocks.ts'
import { diffBlocksQuiet, type FileBlocks } from './block-listing.ts'
import { nameKey } from './named-changes.ts'
import { readPick, readPickState, tellStaged, writePick } from './staging-file.ts'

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
