export type SizeOnDisk = { bytes: number; files: number; isDir: boolean }

/** What a file or folder weighs, links not followed; a lower bound for a tree of over 250,000 entries. */
export function sizeOnDisk(path: string): SizeOnDisk {
  throw new Error('not built')
}
