/*
 * Turns a file from a save into an HTTP answer, whole or as one byte range. `savedFile` looks the
 * file up and wraps it as a path, a size and a reader, so content is fetched only when asked for.
 * `fileAnswer` then picks the media type from the name or the first bytes, sets the headers that
 * confine the file in a browser, and works out the range.
 */
import { posix } from 'node:path'
import type { VaultRepository } from '../../store/vault-side.ts'
import { type ArchivedFile, filePart } from '../archive/archive.ts'
import type { Answer } from './answer.ts'

/** A file as a save has it, unless its content was erased. */
export function savedFile(saves: VaultRepository, save: string, path: string): ArchivedFile | undefined {
  const file = saves.file(save, path)
  // Compared with undefined below, since an empty file has length 0 and must still be found.
  const size = file && saves.length(file)
  if (!file || size === undefined) return undefined
  const read = (start: number, end: number) => {
    const bytes = saves.read(file, start, end)
    // The size may already have gone out as `content-length`, so a missing piece has to fail
    // instead of ending short.
    if (bytes === undefined) throw new Error('the content was erased while it was read')
    return bytes
  }
  return { path, size, read }
}

/** The bytes asked for, as a range when the asker named one that can be given. No file runs as a page of the cloud's. */
export function fileAnswer(file: ArchivedFile, range: string | undefined): Answer {
  const head = file.read(0, Math.min(file.size, 8192))
  const type = contentType(file.path, head)
  const headers = {
    'content-type': type,
    'x-content-type-options': 'nosniff',
    'content-security-policy': PLAYED.test(type) ? NOTHING : `${NOTHING}; sandbox`,
    'accept-ranges': 'bytes',
    ...(type === UNKNOWN && { 'content-disposition': 'attachment' }),
  }
  const bytes = (start: number, end: number) => filePart(file).read(start, end)
  // Other forms, such as `bytes=-500` or several ranges, do not match and get the whole file with
  // status 200.
  const asked = /^bytes=(\d+)-(\d*)$/.exec(range ?? '')
  if (!asked) {
    return { status: 200, headers: { ...headers, 'content-length': String(file.size) }, bytes: bytes(0, file.size) }
  }
  const from = Number(asked[1])
  // The end is inclusive and cut to the file: with size 1000, `bytes=900-2000` gives 900 to 999, a
  // length of 100, read as (900, 1000).
  const to = asked[2] ? Math.min(Number(asked[2]), file.size - 1) : file.size - 1
  if (from >= file.size || to < from) {
    return { status: 416, headers: { 'content-range': `bytes */${file.size}` } }
  }
  const part = { 'content-range': `bytes ${from}-${to}/${file.size}`, 'content-length': String(to - from + 1) }
  return { status: 206, headers: { ...headers, ...part }, bytes: bytes(from, to + 1) }
}

/** Browsers show none of these in a sandbox, and run nothing of them as a page. */
const PLAYED = /^(application\/pdf|audio\/.+|video\/.+)$/
const NOTHING = "default-src 'none'; style-src 'unsafe-inline'; media-src 'self'"
const UNKNOWN = 'application/octet-stream'
/**
 * `.html` and `.js` are left out, so such files go out as plain text, which `nosniff` keeps
 * browsers from reinterpreting.
 */
const MEDIA_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
}

/**
 * For an unlisted extension, a zero byte within the first 8192 means binary, which is downloaded;
 * an empty file counts as text.
 */
function contentType(path: string, head: Buffer): string {
  return mediaType(path) ?? (head.includes(0) ? UNKNOWN : 'text/plain; charset=utf-8')
}

export function mediaType(path: string): string | undefined {
  return MEDIA_TYPES[posix.extname(path).toLowerCase()]
}
