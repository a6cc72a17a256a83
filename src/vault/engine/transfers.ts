import { resolve } from 'node:path'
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

const asked = new Map<string, string[]>()

/** While `push` runs, pushes of this folder may bring these erased files back into the history. */
export async function bringingBack<T>(root: string, paths: readonly string[], push: () => Promise<T>): Promise<T> {
  const key = keyOf(root)
  // One beside it is refused, and takes nothing from the push that goes on.
  if (asked.has(key)) return push()
  asked.set(key, [...paths])
  try {
    return await push()
  } finally {
    asked.delete(key)
  }
}

/** The environment that tells a push what it may bring back. */
export function bringBackEnv(root: string): Record<string, string> {
  const paths = asked.get(keyOf(root))
  return paths ? { KELM_BRING_BACK: paths.map(encodeURIComponent).join(',') || '1' } : {}
}

function keyOf(root: string): string {
  return resolve(root).toLowerCase()
}

/** What tells that the vault was heard. */
const HEARD = {
  push: /ahead of remote|Pushing \d+ fragment|Pushed |Remote latest revision|nothing to push|up to date/i,
  sync: /Remote latest revision|Sync from remote|Synchronizing to revision|could not read remote revision/i,
}

export type CutOff = {
  signal: AbortSignal | undefined
  /** Each line of the run's output: once the vault was heard the run is no longer cut off. */
  hear(line: string): void
}

/** Stops a transfer early when the vault turns out to be out of reach and has not been heard by then. */
export function cutOffUnreached(reach: Promise<boolean> | undefined, verb: keyof typeof HEARD): CutOff {
  const stop = new AbortController()
  let heard = false
  reach?.then(
    reachable => {
      if (!reachable && !heard) stop.abort()
    },
    () => {},
  )
  return {
    signal: reach && stop.signal,
    hear: line => {
      heard ||= HEARD[verb].test(line)
    },
  }
}
