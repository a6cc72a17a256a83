export type FileInCopy = { root: string; rel: string }

/** The copy and the file's path inside it, or null for a file that is not the copy's. */
export function rootFor(copy: string, file: string, mustExist = true): FileInCopy | null {
  throw new Error('not built')
}
