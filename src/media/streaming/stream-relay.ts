import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { BLOCK, blockLength, holdsBlock, keepBlock, mayKeepBlocks, readBlock } from './block-cache.ts'
import { firstByteAsked, rangeAnswer, rangeAsked, refuse, typeHeaders } from './media-answer.ts'
import { type CloudBytes, checkStream, fromCloud, sizeOfStream, typeOfStream } from './streams.ts'

/** The most blocks that are asked of the cloud at once. */
const RUN = 8

/** Answers a request for a file that lies in the cloud: from what is kept of it here, else while it comes. */
export async function serveStream(
  id: string,
  request: IncomingMessage,
  response: ServerResponse,
  mediaHeaders: Record<string, string>,
): Promise<void> {
  const type = typeOfStream(id)
  if (!type) return refuse(response, 404, 'no such stream')
  const gone = new AbortController()
  response.once('close', () => response.writableFinished || gone.abort())
  headsMustWait()
  try {
    const may = await checkStream(id)
    if (!may.ok && may.refused) return refuse(response, 403, may.error)
    const first = firstByteAsked(request.headers.range)
    const known = await sizeOfStream(id, first, endOfRun(first), gone.signal).catch((error: Error) => error)
    if (known instanceof Error) return refuse(response, 502, known.message || 'the vault could not be reached')
    const { size, begun } = known
    const { status, headers, start, end } = rangeAnswer(rangeAsked(request.headers.range, size), size)
    response.writeHead(status, { ...mediaHeaders, ...headers, ...typeHeaders(type) })
    if (request.method !== 'HEAD') await pass({ id, size, end, response, gone: gone.signal, begun }, start)
    response.end()
  } catch (error) {
    if (!gone.signal.aborted) console.error(`[stream] ${id}: ${(error as Error).message}`)
    response.destroy()
  } finally {
    // What came of the cloud and was not wanted after all.
    gone.abort()
    headsMayCome()
  }
}

const endOfRun = (first: number): number => (Math.floor(first / BLOCK) + RUN) * BLOCK - 1

type Passing = {
  id: string
  size: number
  end: number
  response: ServerResponse
  gone: AbortSignal
  /** What the cloud sends already. */
  begun?: CloudBytes
}

async function pass(to: Passing, start: number): Promise<void> {
  let at = start
  while (at <= to.end && !to.gone.aborted) {
    const block = Math.floor(at / BLOCK)
    const missing = await missingFrom(to, block)
    at = missing === 0 ? await passKept(to, block, at) : await passRun(to, block, missing, at)
  }
}

async function passKept(to: Passing, block: number, at: number): Promise<number> {
  const from = block * BLOCK
  const bytes = await readBlock(to.id, block)
  const part = bytes.subarray(at - from, to.end + 1 - from)
  await write(to, part)
  return at + part.length
}

/**
 * Passes on what the cloud sends from the wanted byte on, and keeps each block that comes whole. To wait for the beginning
 * of the first block would make every seek in a film slow: it is fetched when nobody watches.
 */
async function passRun(to: Passing, first: number, count: number, at: number): Promise<number> {
  const until = Math.min((first + count) * BLOCK, to.size) - 1
  const coming = to.begun?.first === at ? to.begun : fromCloud(to.id, at, until, to.gone)
  const [bytes, keeps] = await Promise.all([coming, mayKeepBlocks()])
  const last = Math.min(bytes.last, until)
  let block: Block | undefined = new Block(to, first, at)
  let next = at
  for await (const chunk of bytes.body) {
    let part = chunk.subarray(0, last + 1 - next)
    await write(to, part.subarray(0, Math.max(0, to.end + 1 - next)))
    next += part.length
    // The rest of the block is for later looks alone.
    if (next > to.end) to.response.end()
    while (keeps && part.length > 0) {
      block ??= new Block(to, Math.floor((next - part.length) / BLOCK))
      part = block.take(part)
      if (!block.full) break
      await block.keep()
      block = undefined
    }
    // Leaving the loop ends the answer, too.
    if (next > last || to.gone.aborted) break
  }
  if (next <= last && !to.gone.aborted) throw new Error('the vault stopped sending')
  return next
}

/** How many blocks in a row are to be asked of the cloud at once: none when the first is here. */
async function missingFrom({ id, size, end }: Passing, first: number): Promise<number> {
  const wanted = Math.min(RUN, Math.floor(end / BLOCK) + 1 - first)
  const held = await Promise.all(Array.from({ length: wanted }, (_, n) => holdsBlock(id, first + n, size)))
  return held.includes(true) ? held.indexOf(true) : wanted
}

/** Waits for a reader who is slower than the cloud. */
async function write({ response, gone }: Passing, bytes: Uint8Array): Promise<void> {
  if (bytes.length === 0 || gone.aborted || response.write(bytes)) return
  await new Promise<void>(resolve => {
    const on = () => {
      response.off('drain', on)
      response.off('close', on)
      resolve()
    }
    response.on('drain', on)
    response.on('close', on)
  })
}

/** One block as it comes in. The first one of a run may lack its beginning. */
class Block {
  readonly number: number
  readonly #id: string
  readonly #skipped: number
  readonly #bytes: Buffer
  #filled = 0

  constructor({ id, size }: Passing, number: number, at = number * BLOCK) {
    this.number = number
    this.#id = id
    this.#skipped = at - number * BLOCK
    this.#bytes = Buffer.allocUnsafe(blockLength(number, size) - this.#skipped)
  }

  get full(): boolean {
    return this.#filled === this.#bytes.length
  }

  /** Answers what belongs to the next block. */
  take(bytes: Uint8Array): Uint8Array {
    const own = bytes.subarray(0, this.#bytes.length - this.#filled)
    this.#bytes.set(own, this.#filled)
    this.#filled += own.length
    return bytes.subarray(own.length)
  }

  async keep(): Promise<void> {
    if (this.#skipped === 0) await keepBlock(this.#id, this.number, this.#bytes)
    else leaveHead({ id: this.#id, block: this.number, missing: this.#skipped, rest: this.#bytes })
  }
}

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
function leaveHead(block: Headless): void {
  waiting = [...waiting, block].slice(-MOST_WAITING)
}

/** Somebody watches: the whole line to the cloud is theirs. */
function headsMustWait(): void {
  watched++
  clearTimeout(quiet)
  interrupted?.abort()
}

function headsMayCome(): void {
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
