import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { paced } from '../../base/pace.ts'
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

type CutOff = {
  signal: AbortSignal
  /** Each line of the run's output: once the vault was heard, it must fall silent before the run is cut off. */
  hear(line: string): void
  /** The run has ended. */
  end(): void
}

/** For so long a transfer may say nothing before its vault is looked for. */
const SILENT_MS = 15_000

/**
 * Stops a transfer whose vault turns out to be out of reach: early when it has not been heard by then, later when it has
 * been silent for a while. The engine itself waits for many minutes. `look` tells whether the vault is there now.
 */
export function cutOffUnreached(
  reach: Promise<boolean> | undefined,
  verb: keyof typeof HEARD,
  look: () => Promise<boolean>,
): CutOff {
  const stop = new AbortController()
  let isHeard = false
  let lines = 0
  let linesBefore = 0
  reach?.then(
    reachable => {
      if (!reachable && !isHeard) stop.abort()
    },
    () => {},
  )
  const looks = setInterval(async () => {
    const isSilent = lines === linesBefore
    linesBefore = lines
    if (isSilent && !(await look()) && lines === linesBefore) stop.abort()
  }, paced(SILENT_MS)).unref()
  return {
    signal: stop.signal,
    hear: line => {
      lines++
      isHeard ||= HEARD[verb].test(line)
    },
    end: () => clearInterval(looks),
  }
}
