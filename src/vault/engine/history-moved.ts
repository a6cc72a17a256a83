/** Forgets what is remembered of a copy's history after a run that moved it, and tells the other processes. */
export async function announceMoved(_root: string, _args: readonly string[]): Promise<void> {
  throw new Error('being written')
}
