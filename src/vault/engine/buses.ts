export type TransferKind = 'upload' | 'download' | 'import'
export type TransferLine = { path: string; verb: string; line: string }
export type Unsubscribe = () => void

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

/** Counts an operation as a live transfer while it runs. */
export async function asTransfer<T>(_kind: TransferKind, operation: () => Promise<T>): Promise<T> {
  return operation()
}

export function transfersActive(): number {
  return 0
}

export function onTransfers(_watcher: (count: number) => void): Unsubscribe {
  return () => {}
}

/** The progress lines of transfers. */
export function onTransferLine(_watcher: (event: TransferLine) => void): Unsubscribe {
  return () => {}
}

export function tellTransferLine(_event: TransferLine): void {}

export function onTreeChanged(_watcher: (root: string) => void): Unsubscribe {
  return () => {}
}

/** A project's files changed. Watchers hear of it once it has been quiet for 400 ms. */
export function tellTreeChanged(_root: string): void {}

/** News from the vault, told at once. An empty root concerns every project. */
export function tellLiveChanged(_root: string): void {}

export function onSwitchProgress(_watcher: (event: SwitchProgress) => void): Unsubscribe {
  return () => {}
}

export function tellSwitchProgress(_event: SwitchProgress): void {}

export function onPublishProgress(_watcher: (event: PublishProgress) => void): Unsubscribe {
  return () => {}
}

export function tellPublish(_event: PublishProgress): void {}
