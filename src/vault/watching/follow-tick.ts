/** Retries a project's owed push every 15 s until its watcher stops. */
export function armFollow(_path: string): void {
  throw new Error('not built')
}
