import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { forgetWalk } from '../never-share/local-walk.ts'
import { type Verb, verbOf } from './verbs.ts'

const TREE_SETTLE_MS = 400

export type TransferKind = 'upload' | 'download' | 'import'
export type TransferLine = { path: string; verb: string; line: string }
export type Unsubscribe = () => void

const transfers = eventList<[count: number]>()
const transferLines = eventList<[event: TransferLine]>()
const trees = eventList<[root: string]>()

const live = new Map<symbol, TransferKind>()
const settling = new Map<string, NodeJS.Timeout>()

/** Counts an operation as a live transfer while it runs; without a kind it just runs. */
export async function asTransfer<T>(kind: TransferKind | undefined, operation: () => Promise<T>): Promise<T> {
  if (!kind) return operation()
  const transfer = Symbol(kind)
  live.set(transfer, kind)
  transfers.tell(live.size)
  try {
    return await operation()
  } finally {
    live.delete(transfer)
    transfers.tell(live.size)
  }
}

/** What kind of transfer an engine run is, if it is one. */
export function transferKindOf(args: readonly string[], offline: boolean): TransferKind | undefined {
  return offline ? undefined : KINDS.get(verbOf(args).verb)
}

const KINDS = new Map<Verb['verb'], TransferKind>([
  ['push', 'upload'],
  ['sync', 'download'],
  ['pull', 'download'],
  ['clone', 'download'],
])

export function transfersActive(): number {
  return live.size
}

export function onTransfers(watcher: (count: number) => void): Unsubscribe {
  return transfers.on(watcher)
}

/** The progress lines of transfers. */
export function onTransferLine(watcher: (event: TransferLine) => void): Unsubscribe {
  return transferLines.on(watcher)
}

export function tellTransferLine(event: TransferLine): void {
  transferLines.tell(event)
}

export function transferLinesHeard(): boolean {
  return transferLines.size > 0
}

export function onTreeChanged(watcher: (root: string) => void): Unsubscribe {
  return trees.on(watcher)
}

/** A project's files changed. Watchers hear of it once it has been quiet for 400 ms. */
export function tellTreeChanged(root: string): void {
  forgetWalk(resolve(root))
  const waiting = settling.get(root)
  if (waiting) {
    // There may be thousands of changes in a moment.
    waiting.refresh()
    return
  }
  const timer = setTimeout(() => {
    settling.delete(root)
    trees.tell(root)
  }, TREE_SETTLE_MS)
  timer.unref()
  settling.set(root, timer)
}

/** News from the vault, told at once. An empty root concerns every project. */
export function tellLiveChanged(root: string): void {
  trees.tell(root)
}

export function resetForTests(): void {
  for (const list of [transfers, transferLines, trees]) list.clear()
  for (const timer of settling.values()) clearTimeout(timer)
  settling.clear()
  live.clear()
}
