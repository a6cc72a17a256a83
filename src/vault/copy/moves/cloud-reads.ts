export type ChangedFiles =
  { ok: true; files: { path: string; change: 'add' | 'modify' | 'delete' }[] } | { ok: false; error: string }

/** Which files one save changed, asked of the cloud. */
export async function commitFilesAt(root: string, save: number, branchId?: string): Promise<ChangedFiles> {
  throw new Error(`not built: ${root} ${save} ${branchId}`)
}

export type FileRead = { ok: true; path: string; text?: string; contentType: string } | { ok: false; error: string }

/** One file at one save, read from the cloud into a file here. */
export async function fileAtRev(
  root: string,
  save: number,
  path: string,
  options: { branch?: string; outPath?: string } = {},
): Promise<FileRead> {
  throw new Error(`not built: ${root} ${save} ${path} ${options.branch}`)
}
