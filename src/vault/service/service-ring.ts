import { pathKey } from '../../install/path-key.ts'
import type { BellMessage } from '../cloud/notification-socket.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { tellLiveChanged } from '../engine/buses.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { refreshIncomingOnceFree } from '../history/incoming.ts'
import { isTaken, runtime } from '../turns/runtime.ts'
import { watches } from '../watching/watched.ts'

const MOVES_HISTORY = new Set<unknown>(['head', 'branch-deleted', 'open'])
/** While no bell was open, anything may have changed. */
const LIVE = new Set<unknown>(['open', 'tags', 'claims', 'run', 'threads', 'presence'])

/** Acts on a project's news that the background service passed on: it has done the syncing itself. */
export function onServiceRing(path: string, ring: BellMessage): void {
  const project = watchedAt(path)
  if (project === undefined || ring.kind === undefined) return
  noteVerdictRing(project, ring)
  if (LIVE.has(ring.kind)) tellLiveChanged(project)
  if (!MOVES_HISTORY.has(ring.kind)) return
  forgetHistory(project)
  const entry = runtime.get(project)
  if (!entry) return
  if (ring.kind !== 'open' && !isTaken(entry)) entry.behindAt ??= Date.now()
  void refreshIncomingOnceFree(project).catch(() => {})
}

/** The project watched here that a path of another process means. */
export function watchedAt(path: string): string | undefined {
  return [...watches.keys()].find(watched => pathKey(watched) === pathKey(path))
}
