import { eventList } from '../../../base/event-list.ts'
import { type SentSoFar, sentSoFar } from '../../engine/output/push-output.ts'

export type PushProgress = Partial<SentSoFar> & {
  path: string
  phase: 'sending' | 'sent' | 'failed'
  error?: string
}

const pushProgressWatchers = eventList<[event: PushProgress]>()

export function onPushProgress(listener: (event: PushProgress) => void): () => void {
  return pushProgressWatchers.on(listener)
}

export function tellPushProgress(event: PushProgress): void {
  pushProgressWatchers.tell(event)
}

/** Tells the progress that one line of the engine's output holds. */
export function pushProgressLine(root: string, line: string): void {
  if (pushProgressWatchers.size === 0) return
  const sent = sentSoFar(line)
  if (sent) pushProgressWatchers.tell({ path: root, phase: 'sending', ...sent })
}
