/** What to stage of a file: all of it, nothing, change blocks by id, or the blocks that meet line ranges. */
export type PickChoice = 'all' | 'none' | readonly string[] | { lines: string }

export type PickAnswer =
  | { ok: true; staged: { path: string; blocks: 'all' | number }[]; refused: { path: string; why: string }[] }
  | { ok: false; staged: []; refused: []; error: string }

export async function stagePick(
  _root: string,
  _choices: Record<string, PickChoice>,
  _options?: { unstage?: boolean },
): Promise<PickAnswer> {
  throw new Error('not built')
}
