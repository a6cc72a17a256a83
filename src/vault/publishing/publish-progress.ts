import { eventList } from '../../base/event-list.ts'

export type PublishProgress = {
  path: string
  phase: 'saving' | 'pushing' | 'linking' | 'checking' | 'done' | 'failed'
  /** Fragments pushed, of how many. */
  complete?: number
  count?: number
  /** As the engine writes them. */
  bytesDone?: string
  bytesTotal?: string
  /** Files the share link serves. */
  files?: number
  error?: string
}

const publishWatchers = eventList<[event: PublishProgress]>()

export function onPublishProgress(watcher: (event: PublishProgress) => void): () => void {
  return publishWatchers.on(watcher)
}

export function tellPublish(event: PublishProgress): void {
  publishWatchers.tell(event)
}
