import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { forgetWalk } from '../never-share/local-walk.ts'
import { type Verb, verbOf } from './verbs.ts'

const TREE_SETTLE_MS = 400

type TransferKind = 'upload' | 'download' | 'import'
type TransferLine = { path: string; verb: string; line: string }
type Unsubscribe = () => void

const transferWatchers = eventList<[count: number]>()
const transferLineWatchers = eventList<[event: TransferLine]>()
/** Whether a project changed in its folder here, or what the cloud has of it. */
type ChangedIn = 'folder' | 'cloud'

const treeWatchers = eventList<[root: string, changedIn: ChangedIn]>()

const liveTransfers = new Map<symbol, TransferKind>()
const treeSettle = new Map<string, NodeJS.Timeout>()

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

export function onTransfers(watcher: (count: number) => void): Unsubscribe {
  return transferWatchers.on(watcher)
}

/** The progress lines of transfers. */
export function onTransferLine(watcher: (event: TransferLine) => void): Unsubscribe {
  return transferLineWatchers.on(watcher)
}

export function tellTransferLine(event: TransferLine): void {
  transferLineWatchers.tell(event)
}

export function transferLinesHeard(): boolean {
  return transferLineWatchers.size > 0
}

export function onTreeChanged(watcher: (root: string, changedIn: ChangedIn) => void): Unsubscribe {
  return treeWatchers.on(watcher)
}

/** A project's files changed. Watchers hear of it once it has been quiet for 400 ms. */
export function tellTreeChanged(root: string): void {
  forgetWalk(resolve(root))
  const waiting = treeSettle.get(root)
  if (waiting) {
    // There may be thousands of changes in a moment.
    waiting.refresh()
    return
  }
  const timer = setTimeout(() => {
    treeSettle.delete(root)
    treeWatchers.tell(root, 'folder')
  }, TREE_SETTLE_MS)
  timer.unref()
  treeSettle.set(root, timer)
}

/** News from the vault, told at once. An empty root concerns every project. */
export function tellLiveChanged(root: string): void {
  treeWatchers.tell(root, 'cloud')
}

export function resetForTests(): void {
  for (const list of [transferWatchers, transferLineWatchers, treeWatchers]) list.clear()
  for (const timer of treeSettle.values()) clearTimeout(timer)
  treeSettle.clear()
  liveTransfers.clear()
}
