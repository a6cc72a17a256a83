import { buffer } from 'node:stream/consumers'
import { BLOCK, keepBlock } from './block-cache.ts'
import { fromCloud } from './streams.ts'

/** A block of which only the beginning is missing. */
type Headless = { id: string; block: number; missing: number; rest: Uint8Array }

const MOST_WAITING = 8
/** A player that seeks hangs up and asks again at once. */
const QUIET_MS = 1000

let waiting: Headless[] = []
let watched = 0
let interrupted: AbortController | undefined
let quiet: NodeJS.Timeout | undefined

/** Notes a block whose beginning is to be fetched once nobody watches anything. */
export function leaveHead(block: Headless): void {
  waiting = [...waiting, block].slice(-MOST_WAITING)
}

/** Somebody watches: the whole line to the cloud is theirs. */
export function headsMustWait(): void {
  watched++
  clearTimeout(quiet)
  interrupted?.abort()
}

export function headsMayCome(): void {
  watched--
  if (watched === 0) quiet = setTimeout(() => void fetchHeads(), QUIET_MS).unref()
}

async function fetchHeads(): Promise<void> {
  while (watched === 0 && waiting.length > 0) {
    const head = waiting[0]!
    interrupted = new AbortController()
    const { signal } = interrupted
    const whole = await wholeBlock(head, signal).catch(() => undefined)
    if (signal.aborted) return
    waiting = waiting.filter(other => other !== head)
    if (whole) await keepBlock(head.id, head.block, whole)
  }
}

async function wholeBlock({ id, block, missing, rest }: Headless, signal: AbortSignal): Promise<Buffer | undefined> {
  const from = block * BLOCK
  const { body } = await fromCloud(id, from, from + missing - 1, signal)
  const head = await buffer(body)
  return head.length === missing ? Buffer.concat([head, rest]) : undefined
}
