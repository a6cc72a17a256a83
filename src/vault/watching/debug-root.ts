import { quietTimeNow } from '../copy/saves/quiet-time.ts'
import { detailSaid } from '../engine/older-saves.ts'
import { runtime } from '../turns/runtime.ts'
import { isFollowed } from './retry-pushes.ts'
import { watches } from './watched.ts'

/** What this process knows of a project right now, for a diagnosis. The folder is taken as registered. */
export function debugRoot(root: string) {
  const entry = runtime.get(root)
  const quiet = quietTimeNow(root)
  return {
    known: entry !== undefined,
    status: entry?.status,
    detail: detailSaid(entry?.detail),
    busy: entry?.busy,
    pushPending: entry?.pushPending,
    versionCount: entry?.versionCount,
    watcher: watches.has(root),
    followTimer: isFollowed(root),
    debounceTimer: quiet.timer,
    pendingEvents: quiet.waiting,
    idleMs: quiet.idleMs,
  }
}
