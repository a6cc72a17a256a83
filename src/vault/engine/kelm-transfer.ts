import { resolve } from 'node:path'
import { kelmStream, type StreamOptions } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { tellTransferLine, transferLinesHeard } from './live-transfers.ts'
import { TRANSFER_IDLE_MS } from './time-limits.ts'
import { verbOf } from './verbs.ts'

const PROGRESS = '[Debug] '

type TransferOptions = Pick<StreamOptions, 'onLine' | 'signal' | 'env' | 'ring' | 'scopeTo'>

/** A push, sync or clone: online, with the engine's progress lines, stopped once it falls silent. */
export function kelmTransfer(
  root: string,
  args: readonly string[],
  options: TransferOptions = {},
): Promise<KelmResult> {
  const { verb } = verbOf(args)
  return kelmStream(root, ['--debug', ...args], {
    ...options,
    idleMs: TRANSFER_IDLE_MS,
    env: { ...options.env, ...bringBackEnv(root) },
    onLine(line) {
      if (line.startsWith(PROGRESS) && transferLinesHeard())
        tellTransferLine({ path: root, verb, line: line.slice(PROGRESS.length).trim() })
      options.onLine?.(line)
    },
  })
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
