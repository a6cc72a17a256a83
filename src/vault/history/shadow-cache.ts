export type FileAtRevision = { ok: true; path: string } | { ok: false; error: string }

/** A file as a save holds it, written into this machine's cache of old files. */
export async function fileAtRevisionQuiet(
  copy: string,
  file: string,
  save: string,
  runFolder?: string,
): Promise<FileAtRevision> {
  throw new Error('not built')
}
