import { eventList } from '../../../base/event-list.ts'

/** How far a push is; the sizes are the engine's texts, such as "1.50 MiB". */
export type PushProgress = {
  path: string
  phase: 'sending' | 'sent' | 'failed'
  complete?: number
  count?: number
  bytesDone?: string
  bytesTotal?: string
  error?: string
}

const SENT_SO_FAR = /\[Debug\] Push (\d+)\/(\d+) fragment\(s\), (.+?)\/(.+?)\s*$/

const watchers = eventList<[event: PushProgress]>()

export function onPushProgress(listener: (event: PushProgress) => void): () => void {
  return watchers.on(listener)
}

export function tellPushProgress(event: PushProgress): void {
  watchers.tell(event)
}

/** Tells the progress that one line of the engine's output holds. */
export function pushProgressLine(root: string, line: string): void {
  if (watchers.size === 0) return
  const [, complete, count, bytesDone, bytesTotal] = SENT_SO_FAR.exec(line) ?? []
  if (!bytesDone || !bytesTotal) return
  watchers.tell({
    path: root,
    phase: 'sending',
    complete: Number(complete),
    count: Number(count),
    bytesDone,
    bytesTotal,
  })
}

export function resetForTests(): void {
  watchers.clear()
}
