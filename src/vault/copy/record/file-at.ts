export type FileAt = 'written' | 'absent' | 'failed'

/** Writes a file as of a save to `dest`. Offline first, once more online when a piece is not here. */
export async function fileAt(
  root: string,
  path: string,
  save: string,
  dest: string,
  options: { online?: boolean } = {},
): Promise<FileAt> {
  throw new Error(`not built: ${root} ${path} ${save} ${dest} ${options.online}`)
}

export async function textAtRevision(root: string, file: string, save: string): Promise<string | null> {
  throw new Error(`not built: ${root} ${file} ${save}`)
}

/** Writes the version that the copy's current save holds. */
export async function keptTo(root: string, path: string, dest: string): Promise<FileAt> {
  throw new Error(`not built: ${root} ${path} ${dest}`)
}
