/**
 * Whether the engine's status tells of a merge that waits for its save. Branches and files may be called anything, so
 * its words count only where a line begins.
 */
export function mergeWaits(status: string): boolean {
  return /^(?:\s|\x1b\[[\d;]*m)*(?:Pending merge|Changes in conflict)/im.test(status)
}
