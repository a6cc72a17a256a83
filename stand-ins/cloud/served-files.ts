/*
 * Serves single files of saves through addresses that expire. `signFile` checks the account's
 * access, seals the project, path, save and end time, and redirects to the signed address.
 * `serveFile` has no account to ask, so it rebuilds the same text from the address and lets the
 * seal decide. Both go through `sealedText` and have to give the parameters in the same order.
 * `savedFile` and `fileAnswer` do the reading and the HTTP ranges, for share links as well.
 */
import { posix } from 'node:path'
import type { Account } from './accounts.ts'
import { type ArchivedFile, filePart } from './archives.ts'
import { branchNamed } from './branches.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Answer, type Ask, count, refuse } from './http/answer.ts'
import { byAccount, open, type Route } from './http/routes.ts'
import { seal, sealHolds } from './keys.ts'
import { type Project, projectById, savesFor } from './projects.ts'
import { noSave } from './saves.ts'
import type { VaultRepository } from './vault-types.ts'

/** A file of a save: the site signs an address for it, which then serves it to whoever holds it. */
export const signedFiles: Route[] = [
  byAccount('site', 'GET', '/api/p/:id/file', signFile),
  open('site', 'GET', '/signed/:id/:signature', serveFile),
]

const SIGNED_FOR_S = 300

function signFile(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = savesFor(cloud, account, ask.params.id)
  if (!found.ok) return found.answer
  const { saves } = found
  const branch = branchNamed(saves, ask.query.get('branch'))
  const number = count(ask.query.get('rev'), 0, 0, Number.MAX_SAFE_INTEGER)
  const save = branch && saves.saveByNumber(branch.id, number)
  if (!save) return noSave()
  const ends = Math.floor(now(cloud) / 1000) + SIGNED_FOR_S
  const path = ask.query.get('path') ?? ''
  // The save's id is sealed, not the branch, so the address keeps showing this save when the
  // branch moves on.
  const query = new URLSearchParams({ path, at: save.id, x: String(ends) })
  const signature = seal(cloud.state, 'file', sealedText(found.project, query)).toString('base64url')
  return { status: 302, headers: { location: `/signed/${found.project.id}/${signature}?${query}` } }
}

function serveFile(cloud: Cloud, ask: Ask): Answer {
  const { id = '', signature = '' } = ask.params
  const project = projectById(cloud.state, id)
  // The query is built anew in the order in which it was signed, so the order in the request does
  // not matter and other parameters are ignored.
  const [path, at, x] = ['path', 'at', 'x'].map(name => ask.query.get(name) ?? '') as [string, string, string]
  const query = new URLSearchParams({ path, at, x })
  // The comparison with null also fails when there is no project, so `sealedText` is reached only
  // with one.
  const holds = project?.deletedAt === null && sealHolds(cloud.state, 'file', sealedText(project, query), signature)
  if (!holds || Number(x) * 1000 < now(cloud)) {
    return refuse(403, 'expired', 'this address has expired: ask for it again')
  }
  // Files made up by the switches come before those of the save with the same path, but only once
  // the seal has held.
  const made = cloud.switches.madeFiles.find(file => file.path === path)
  const file = made ? madeFile(path, made.size) : savedFile(cloud.vault.create(id), at, path)
  return file ? fileAnswer(file, ask.headers.range) : refuse(404, 'not_found', 'not found')
}

/** An address no longer holds once the project's access has changed. */
function sealedText(project: Project, query: URLSearchParams): string {
  return `${project.id} ${project.scope} ${query}`
}

/** A file as a save has it, unless its content was erased. */
export function savedFile(saves: VaultRepository, save: string, path: string): ArchivedFile | undefined {
  const file = saves.file(save, path)
  const size = file && saves.length(file)
  if (!file || size === undefined) return undefined
  // The size was known a moment ago, so missing bytes mean an erasure in between. It throws
  // because the answer may already have promised its length.
  const read = (start: number, end: number) => {
    const bytes = saves.read(file, start, end)
    if (bytes === undefined) throw new Error('the content was erased while it was read')
    return bytes
  }
  return { path, size, read }
}

/** The bytes asked for, as a range when the asker named one that can be given. No file runs as a page of the cloud's. */
export function fileAnswer(file: ArchivedFile, range: string | undefined): Answer {
  // The first 8192 bytes are enough to guess a type when the extension tells none.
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
  // Only a single range with a start is understood. Others, such as `bytes=-500` or a list, get
  // the whole file with 200.
  const asked = /^bytes=(\d+)-(\d*)$/.exec(range ?? '')
  if (!asked) {
    return { status: 200, headers: { ...headers, 'content-length': String(file.size) }, bytes: bytes(0, file.size) }
  }
  const from = Number(asked[1])
  // The end is inclusive here and exclusive in `read`, hence the `to + 1` below. Of 1000 bytes,
  // `bytes=900-` and `bytes=900-5000` both give 900 to 999, a length of 100, while `bytes=1000-`
  // gets 416.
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

function contentType(path: string, head: Buffer): string {
  // A known extension wins over the content. Otherwise a zero byte marks the file as binary, which
  // `fileAnswer` then sends as a download.
  return mediaType(path) ?? (head.includes(0) ? UNKNOWN : 'text/plain; charset=utf-8')
}

export function mediaType(path: string): string | undefined {
  return MEDIA_TYPES[posix.extname(path).toLowerCase()]
}

const WORD = 4

/** A file of any size that no disk holds: each four of its bytes are the number of their place, the lowest first. */
function madeFile(path: string, size: number): ArchivedFile {
  return {
    path,
    size,
    read(start, end) {
      // Whole words around the range are made and then trimmed: `read(5, 11)` makes the words 1
      // and 2, eight bytes, and returns the six from offset 1 to 7.
      const first = Math.floor(start / WORD)
      const words = new Uint32Array(Math.ceil(end / WORD) - first)
      for (let at = 0; at < words.length; at++) words[at] = first + at
      return Buffer.from(words.buffer).subarray(start - first * WORD, end - first * WORD)
    },
  }
}
