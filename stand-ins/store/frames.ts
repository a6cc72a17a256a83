import type { Writable } from 'node:stream'
import type { Branch } from './branches.ts'

/**
 * How records and content travel between stores: a short JSON header, then bytes. Both lengths stand in front, so a
 * reader knows at once whether it has all of a frame.
 */
export type Frame = { head: FrameHead; bytes: Buffer }
export type FrameHead =
  | { kind: 'save' }
  /** `base` is a list sent before, or known, that has most of it too. */
  | { kind: 'list'; base?: string }
  /** Content comes in parts; `last` tells that the piece is whole, and `size` how long a packed part is once unpacked. */
  | { kind: 'piece'; hash: string; part: number; last: boolean; size?: number }
  /** Whole pieces of one part each, their bytes one after the other. */
  | { kind: 'pieces'; of: SmallPiece[] }
  /** The names of slices: those that content consists of, or those of them that are wanted. */
  | { kind: 'slices'; hash: string }
  | { kind: 'slice'; hash: string; size?: number }
  /** The same names once all that were wanted have come: the content is whole. */
  | { kind: 'cut'; hash: string }
  /** Content that was erased from the history. */
  | { kind: 'erased'; hash: string }
  /** Content that saves name, and that the other side does not have: nobody has erased it. */
  | { kind: 'lost'; hash: string }
  /** The vault can't go on, and why. */
  | { kind: 'fault'; message: string }
  /** A question or its answer, as JSON. */
  | { kind: 'answer' }
  /** Ends every answer of the vault: without it, something on the way cut the rest off. */
  | { kind: 'end' }

export type SmallPiece = [hash: string, length: number, size: number | null]

const MOST_HEAD = 64 * 1024
const MOST_BYTES = 512 * 1024 * 1024

export function frame(head: FrameHead, bytes: Uint8Array | string = ''): Buffer {
  const body = typeof bytes === 'string' ? Buffer.from(bytes) : bytes
  const text = JSON.stringify(head)
  const length = Buffer.byteLength(text)
  const whole = Buffer.allocUnsafe(8 + length + body.length)
  whole.writeUInt32LE(length, 0)
  whole.writeUInt32LE(body.length, 4)
  whole.write(text, 8)
  whole.set(body, 8 + length)
  return whole
}

export async function* readFrames(chunks: AsyncIterable<Buffer>, most = MOST_BYTES): AsyncGenerator<Frame> {
  let waiting: Buffer[] = []
  let length = 0
  let needed = 8
  for await (const chunk of chunks) {
    waiting.push(chunk)
    length += chunk.length
    if (length < needed) continue
    let all = waiting.length === 1 ? chunk : Buffer.concat(waiting)
    for (;;) {
      needed = all.length < 8 ? 8 : frameLength(all, most)
      if (all.length < needed) break
      const end = 8 + all.readUInt32LE(0)
      yield { head: JSON.parse(all.toString('utf8', 8, end)) as FrameHead, bytes: all.subarray(end, needed) }
      all = all.subarray(needed)
    }
    waiting = [all]
    length = all.length
  }
  if (length > 0) throw new Error('the transfer broke off')
}

function frameLength(bytes: Buffer, most: number): number {
  const [head, body] = [bytes.readUInt32LE(0), bytes.readUInt32LE(4)]
  if (head > MOST_HEAD || body > most) throw new Error('this is no transfer of saves')
  return 8 + head + body
}

/** Writes frames no faster than they are taken. Answers false when the other side went away. */
export async function sendFrames(stream: Writable, frames: Iterable<Buffer>): Promise<boolean> {
  let wake = () => {}
  const onMove = () => wake()
  stream.on('drain', onMove).on('close', onMove)
  try {
    for (const one of together(frames)) {
      if (stream.destroyed) return false
      if (!stream.write(one)) await new Promise<void>(resolve => (wake = resolve))
    }
    return !stream.destroyed
  } finally {
    stream.off('drain', onMove).off('close', onMove)
  }
}

const TOGETHER_BYTES = 64 * 1024

/** Small frames travel together: to write each by itself costs more than to make it. */
function* together(frames: Iterable<Buffer>): Generator<Buffer> {
  let waiting: Buffer[] = []
  let length = 0
  for (const one of frames) {
    waiting.push(one)
    length += one.length
    if (length < TOGETHER_BYTES) continue
    yield waiting.length === 1 ? one : Buffer.concat(waiting, length)
    waiting = []
    length = 0
  }
  if (length > 0) yield Buffer.concat(waiting, length)
}

/** Every request of the engine goes to an address that begins so. */
export const TRANSFER_PREFIX = '/v1/engine/'

/** What a request asks: the first frame of its body. The saves or the content that it brings follow. */
export type Ask = {
  repository?: string
  address?: string
  /** `learn`: branches whose saves are wanted (by id or name), single saves, and what the asker holds. */
  branches?: string[] | 'all'
  saves?: string[]
  have?: string[]
  /** `pieces`: what is wanted, each with the number of parts after the first that are there already. */
  pieces?: [hash: string, parts: number][]
  /** `pieces` of a new copy: the file list whose whole content is wanted. */
  content?: string
  offer?: Offer
  /** `pieces`: the asker knows slices. */
  slices?: true
  /** `pieces`: they did not come, or arrived damaged, so that the vault must look at what it has. */
  doubted?: true
  /** `land`: content that was erased from the history before it was ever sent. */
  erased?: string[]
}

/** The first answer to `learn`; the records follow. */
export type Learnt = { repository: string; branches: Branch[]; saves: string[] }
/** The first answer to `pieces`; they follow. */
export type Coming = { pieces: number; bytes: number }
/** The answer to an offer that may land: what is still to come, and how many saves the branch gains. */
export type Wanted = {
  wanted: [hash: string, parts: number][]
  behind: number
  /** The vault knows slices: it can be asked which it lacks. */
  slices?: true
}
/** The answer to any offer; `lost` names saves that the asker counted on and the vault does not have. */
export type Offered =
  ((Wanted | { outcome: 'refused'; message: string }) & { latest?: string | undefined }) | { lost: string[] }

/** A push as the engine offers it. */
export type Offer = {
  branch: { id: string; name: string; start: { branch: string; save: string } | undefined }
  head: string
  /** Let the vault merge when the branch has moved on; without it such a push is refused. */
  mayMerge: boolean
  /** Take a branch although the save it began at is not on its parent here. */
  unchecked: boolean
  /** Erased paths that may come back; true for any. */
  bringBack: string[] | true
}

export type PushAnswer =
  | { outcome: 'nothing' | 'pushed' | 'merged' | 'accepted'; branch: string; latest: string }
  | { outcome: 'refused'; message: string }

/** The engine turns each kind into the words that its callers know; `message` is printed as it stands. */
export type Refusal =
  | { kind: 'unauthenticated' }
  | { kind: 'token_stale'; message?: string; retryAfter?: number }
  | { kind: 'deleted' }
  | { kind: 'unknown' }
  | { kind: 'taken_down'; message: string }
  /** The project is there, and this person has no right to it (or, for a push, only reads). */
  | { kind: 'no_access' }
  | { kind: 'busy'; message?: string }
  /** `create` only: this repository holds this address already. */
  | { kind: 'already_exists' }
  | { kind: 'other'; message: string }
