export type FileDiff = { ok: true; diff: string } | { ok: false; error: string }

/** The unified diff of one file between two saves, or against the file on disk. */
export async function fileDiffQuiet(
  copy: string,
  file: string,
  source?: string,
  target?: string,
  runFolder?: string,
  context?: number,
): Promise<FileDiff> {
  throw new Error('not built')
}
