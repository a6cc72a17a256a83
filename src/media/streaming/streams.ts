import { createHash } from 'node:crypto'
import type { Refused } from '../../base/refused.ts'
import { fetchFromCloud } from '../../vault/cloud/ask-cloud.ts'
import type { SignedUrl } from '../../vault/history/files-at-saves/stream-from-cloud.ts'
import { dropCached, keepSize, keptSize } from './block-cache.ts'

/** An address with less time left than this is signed again. */
const FRESH_MS = 30_000

type Signer = () => Promise<SignedUrl>
type Stream = {
  id: string
  type: string
  sign: Signer
  size?: number
  signed?: { url: string; expires: number }
  signing?: Promise<SignedUrl>
}

/** The files of saves that were asked for since the start. */
const streams = new Map<string, Stream>()

/** The name of a file of a save in addresses and in the cache. */
export const streamId = (key: string): string => createHash('sha256').update(key).digest('hex').slice(0, 32)

export function registerStream(key: string, type: string, sign: Signer): string {
  const id = streamId(key)
  const known = streams.get(id)
  if (known) known.sign = sign
  else streams.set(id, { id, type, sign })
  return id
}

export const typeOfStream = (id: string): string | undefined => streams.get(id)?.type

/** Whether the cloud would let this person read it. A refusal also ends what is kept of it here. */
export async function checkStream(id: string): Promise<{ ok: true } | (Refused & { refused?: true })> {
  const stream = streams.get(id)
  if (!stream) return { ok: false, error: 'no such stream' }
  const answer = await signed(stream)
  if (answer.ok) return { ok: true }
  if (answer.refused) await dropCached(id)
  return answer
}

/** An address that holds for a while yet; everybody who waits for a new one waits for the same. */
async function signed(stream: Stream): Promise<SignedUrl> {
  if (stream.signed && stream.signed.expires - Date.now() > FRESH_MS) return { ok: true, ...stream.signed }
  stream.signing ??= signAnew(stream).finally(() => {
    stream.signing = undefined
  })
  return stream.signing
}

async function signAnew(stream: Stream): Promise<SignedUrl> {
  try {
    const answer = await stream.sign()
    if (answer.ok) stream.signed = { url: answer.url, expires: answer.expires }
    return answer
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/** What the cloud sends: the bytes from `first` to `last`, and perhaps more. */
export type CloudBytes = { first: number; last: number; body: ReadableStream<Uint8Array> }

/** Asks the cloud for bytes of a stream, and throws when it sends others. */
export async function fromCloud(id: string, from: number, to: number, signal?: AbortSignal): Promise<CloudBytes> {
  return bytesOf(await ask(streams.get(id)!, from, to, signal), from, to)
}

/**
 * How long a stream's file is. Where only the cloud knows, it tells with the bytes that are wanted first, which come along:
 * asked by itself, it would keep whoever waits for a film waiting twice.
 */
export async function sizeOfStream(
  id: string,
  from: number,
  to: number,
  signal: AbortSignal,
): Promise<{ size: number; begun?: CloudBytes }> {
  const stream = streams.get(id)!
  stream.size ??= await keptSize(id)
  if (stream.size !== undefined) return { size: stream.size }
  const answer = await ask(stream, from, to, signal)
  const total = /\/(\d+)$/.exec(answer.headers.get('content-range') ?? '')?.[1]
  if (total === undefined) {
    await answer.body?.cancel()
    throw new Error(answer.status === 404 ? 'that file is not in this save' : `the vault answered ${answer.status}`)
  }
  stream.size = Number(total)
  void keepSize(id, stream.size)
  return { size: stream.size, begun: from < stream.size ? await bytesOf(answer, from, to) : undefined }
}

/** An address that no longer holds is signed again, once. */
async function ask(stream: Stream, from: number, to: number, signal?: AbortSignal): Promise<Response> {
  for (let attempt = 1; ; attempt++) {
    const address = await signed(stream)
    if (!address.ok) {
      if (address.refused) await dropCached(stream.id)
      throw new Error(address.error)
    }
    const answer = await fetchFromCloud(address.url, {
      headers: { range: `bytes=${from}-${to}` },
      signal: signal ?? null,
    })
    if (answer.status !== 403 || attempt > 1) return answer
    await answer.body?.cancel()
    stream.signed = undefined
  }
}

async function bytesOf(answer: Response, from: number, to: number): Promise<CloudBytes> {
  const last = lastByteOf(answer, from, to)
  if (typeof last === 'number' && answer.body) return { first: from, last, body: answer.body }
  await answer.body?.cancel()
  throw new Error(typeof last === 'string' ? last : 'the vault sent no bytes')
}

/** The last byte of the answer that is of use, or what is wrong with it. */
function lastByteOf(answer: Response, from: number, to: number): number | string {
  if (answer.status === 200 && from === 0) return to
  if (answer.status !== 206) return `the vault answered ${answer.status}`
  const [, first, last] = /^bytes (\d+)-(\d+)\/(?:\d+|\*)$/.exec(answer.headers.get('content-range') ?? '') ?? []
  if (Number(first) !== from || Number(last) < from) return 'the vault answered another range than the one asked'
  return Math.min(Number(last), to)
}
