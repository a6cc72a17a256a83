export type ListedFile = { name: string; isDir: boolean; size: number }

/** The direct entries of a project's folder, folders first. */
export function listFiles(_path: string): ListedFile[] {
  throw new Error('not built')
}
