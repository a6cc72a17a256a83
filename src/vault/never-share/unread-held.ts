export function setUnreadHeld(_root: string, _holdId: string, _paths: readonly string[]): void {
  throw new Error('not built')
}

/** The files that saves of living processes hold out because they could not be read. */
export function unreadHeldOf(_root: string): string[] {
  throw new Error('not built')
}

/** Whether a save left its list of unread files. */
export function hasUnreadHeld(_root: string, _holdId: string): boolean {
  throw new Error('not built')
}
