import { eventList } from '../../../base/event-list.ts'

export type SwitchProgress = {
  path: string
  branch: string
  phase: 'moving' | 'failed' | 'done'
  files: number
  total: number
  bytesDone: number
  bytesTotal: number
  /** The last file the engine named. */
  last?: string
  error?: string
}

const switchWatchers = eventList<[event: SwitchProgress]>()

export function onSwitchProgress(watcher: (event: SwitchProgress) => void): () => void {
  return switchWatchers.on(watcher)
}

export function tellSwitchProgress(event: SwitchProgress): void {
  switchWatchers.tell(event)
}
