/** Whether a copy's file system takes names that differ in letter case alone for the same. */
export function fileSystemIgnoresCase(_root: string): boolean {
  return false
}
