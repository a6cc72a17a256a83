/** How a project's folder is watched. */
export type WatchSpec = { path: string; autoVersion: boolean; idleMs?: number | undefined }

/** Keeps a project alive: its folder is watched, and its news from the vault are heard. */
export function startWatcher(_spec: WatchSpec): void {
  throw new Error('not built')
}

export function stopWatcher(_path: string): void {
  throw new Error('not built')
}

export function isWatched(_path: string): boolean {
  throw new Error('not built')
}
