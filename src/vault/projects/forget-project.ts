/** Drops what this process remembers of a project that leaves its folder, its repository or the list. */
export function forgetProjectCaches(_path: string): void {
  throw new Error('not built')
}
