import { eventList } from '../../base/event-list.ts'
import { type Verb, verbOf } from './verbs.ts'

type TransferKind = 'upload' | 'download' | 'import'
type TransferLine = { path: string; verb: string; line: string }

const transferWatchers = eventList<[count: number]>()
const transferLineWatchers = eventList<[event: TransferLine]>()
const liveTransfers = new Map<symbol, TransferKind>()

/** Counts an operation as a live transfer while it runs; without a kind it just runs. */
export async function asTransfer<T>(kind: TransferKind | undefined, operation: () => Promise<T>): Promise<T> {
  if (!kind) return operation()
  const transfer = Symbol(kind)
  liveTransfers.set(transfer, kind)
  transferWatchers.tell(liveTransfers.size)
  try {
    return await operation()
  } finally {
    liveTransfers.delete(transfer)
    transferWatchers.tell(liveTransfers.size)
  }
}

/** What kind of transfer an engine run is, if it is one. */
export function transferKindOf(args: readonly string[], offline: boolean): TransferKind | undefined {
  return offline ? undefined : TRANSFER_VERBS.get(verbOf(args).verb)
}

const TRANSFER_VERBS = new Map<Verb['verb'], TransferKind>([
  ['push', 'upload'],
  ['sync', 'download'],
  ['pull', 'download'],
  ['clone', 'download'],
])

export function transfersActive(): number {
  return liveTransfers.size
}

export function onTransfers(watcher: (count: number) => void): () => void {
  return transferWatchers.on(watcher)
}

/** The progress lines of transfers. */
export function onTransferLine(watcher: (event: TransferLine) => void): () => void {
  return transferLineWatchers.on(watcher)
}

export function tellTransferLine(event: TransferLine): void {
  transferLineWatchers.tell(event)
}

export function transferLinesHeard(): boolean {
  return transferLineWatchers.size > 0
}
