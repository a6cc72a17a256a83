import type { ChangeBlock } from '../../rules/change-blocks.ts'

/** One changed file with its change blocks. */
export type FileBlocks = {
  path: string
  change: string
  blocks: ChangeBlock[]
  staged: 'all' | 'none' | string[]
  binary?: true
  tooDifferent?: true
}

export type BlockListing = { ok: true; files: FileBlocks[] } | { ok: false; files: []; error: string }

export async function diffBlocksQuiet(
  _root: string,
  _names?: readonly string[],
  _options?: { staged?: boolean },
): Promise<BlockListing> {
  throw new Error('not built')
}

export type BlockText =
  | { ok: true; path: string; block: ChangeBlock; removed: string[]; added: string[] }
  | { ok: false; path?: string; error: string }

export async function blockTextQuiet(_root: string, _rel: string, _id: string): Promise<BlockText> {
  throw new Error('not built')
}
