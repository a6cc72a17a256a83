import type { ServerResponse } from 'node:http'
import { extname } from 'node:path'

const MEDIA_MIME: Record<string, string> = {
  '.gif': 'image/gif',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.m4v': 'video/x-m4v',
  '.mkv': 'video/x-matroska',
  '.pdf': 'application/pdf',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.mov': 'video/quicktime',
}

/** A drawing opened by itself may run scripts, which would find the word that opens every file in their own address. */
export const typeHeaders = (type: string): Record<string, string> => ({
  'Content-Type': type,
  ...(type === 'image/svg+xml' && { 'Content-Security-Policy': 'sandbox' }),
})

export const contentType = (path: string): string =>
  MEDIA_MIME[extname(path).toLowerCase()] ?? 'application/octet-stream'

/** The first and the last byte wanted. */
type ByteRange = { start: number; end: number }

/**
 * What a request's range header asks of a file. Of several ranges, or of a header that says something else, nothing is
 * taken: the whole file is the right answer then.
 */
export function rangeAsked(header: string | undefined, size: number): ByteRange | 'whole' | 'unusable' {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (first === '' && last === '') return 'whole'
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  return start > end ? 'unusable' : { start, end }
}

/** Where the answer will begin, as far as that can be told before the size is known. */
export const firstByteAsked = (header = ''): number => Number(/^\s*bytes=(\d+)-/.exec(header)?.[1] ?? 0)

/** The status and the headers that go with a range. */
export function rangeAnswer(
  range: ByteRange | 'whole' | 'unusable',
  size: number,
): { status: number; headers: Record<string, string | number>; start: number; end: number } {
  if (range === 'unusable') return { status: 416, headers: { 'Content-Range': `bytes */${size}` }, start: 0, end: -1 }
  if (range === 'whole') return { status: 200, headers: { 'Content-Length': size }, start: 0, end: size - 1 }
  const { start, end } = range
  const headers = { 'Content-Range': `bytes ${start}-${end}/${size}`, 'Content-Length': end - start + 1 }
  return { status: 206, headers, start, end }
}

/** Says in plain text why there is nothing, or hangs up when the answer has already begun. */
export function refuse(response: ServerResponse, status: number, text: string): void {
  if (response.headersSent) return void response.destroy()
  response.writeHead(status, { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' }).end(text)
}
