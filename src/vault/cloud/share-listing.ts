/*
 * Lists the files that a share link serves, and uses that listing to tell whether a link has
 * caught up with a publish. The listing is first asked for whole; when that is too big for one
 * answer, the top level is read and parallel workers fetch its folders from a queue, sharing one
 * request count and one error. Failed requests come back as values whose flags decide whether to
 * split the listing, wait or give up. The publish check repeats the listing with growing waits,
 * then reports what the last one found.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { asFields, jsonOf, recordsWith } from '../../base/json-of.ts'
import { textOfAnswer, tryLater } from './ask-cloud.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'
import { isProjectAddress } from './resolve-address.ts'
import { parseShareUrl, shareLink, shareRead, vaultRouteOf, webLinkRefusal } from './share-links.ts'
import { floorRefusal } from './update-required.ts'

const TREE_PARALLEL = 8

type SharedFile = { path: string; size?: number }

/** What a link lists of its newest save, or of the save asked for. */
type ShareIndex = {
  ok: true
  files: SharedFile[]
  /** Only of a listing one level deep. */
  folders?: SharedFile[]
  bytes?: number
  revision?: string
  slug?: string
  name?: string
  version?: number
  count?: number
}

type IndexRead = { ok: true; index: ShareIndex } | { ok: false; error: string; notFound?: true; tooBig?: true }

type TreeRead =
  | {
      ok: true
      index: ShareIndex
      bytes: number | undefined
      /** The number of files; null when the listing stopped at its limit. */
      count: number | null
      partial?: true
      requests: number
    }
  | { ok: false; error: string; requests: number; notFound?: true }

type Level = { prefix?: string; depth?: number }

/** Lists a link whole, or one folder of it. */
export async function fetchShareIndex(link: string, revision?: string, level: Level = {}): Promise<IndexRead> {
  const refusal = webLinkRefusal(link)
  if (refusal) return { ok: false, error: refusal }
  const share = parseShareUrl(link)
  if (!share) return { ok: false, error: 'that does not look like a share link (expected .../s/<name>)' }
  const query = new URLSearchParams()
  if (revision) query.set('at', revision)
  // An empty prefix or a depth of 0 is still sent, whereas an empty `revision` counts as none
  // given.
  if (level.prefix !== undefined) query.set('prefix', level.prefix)
  if (level.depth !== undefined) query.set('depth', String(level.depth))
  try {
    const answer = await shareRead(share.slug, withQuery(vaultRouteOf(share, 'index.json'), query))
    const text = await textOfAnswer(answer)
    if (!answer.ok) return unread(answer.status)
    const index = asFields(jsonOf(text))
    if (index.ok !== true || !Array.isArray(index.files)) {
      const error = `that share does not expose an index. Try: curl ${vaultRouteOf(share, 'all.tar')} | tar x`
      return { ok: false, error }
    }
    // Only `files` is checked here. The other fields pass through the cast as the server sent
    // them, which is why `sizeOf` and `isBehind` test for a number again.
    return { ok: true, index: { ...index, files: recordsWith<SharedFile>(index.files, 'path') } as ShareIndex }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

function unread(status: number): IndexRead {
  if (status === 404) {
    return {
      ok: false,
      notFound: true,
      error:
        'that link is no longer in the cloud: its owner removed or retracted it, or the address has a character missing',
    }
  }
  // This flag sends `fetchShareTree`, and a worker in `readByFolder`, on to a listing one level
  // deep where another failure would end the read.
  if (status === 413) {
    const error = 'this project is too big to list in one answer; it is read a folder at a time'
    return { ok: false, tooBig: true, error }
  }
  return { ok: false, error: `could not read the index (HTTP ${status})${tryLater(status)}` }
}

/** Lists all files of a link, folder by folder when it is too big for one answer. */
export async function fetchShareTree(
  link: string,
  revision?: string,
  { maxRequests = Number.POSITIVE_INFINITY }: { maxRequests?: number } = {},
): Promise<TreeRead> {
  const whole = await fetchShareIndex(link, revision)
  if (whole.ok) {
    const { index } = whole
    return { ok: true, index, bytes: index.bytes, count: index.files.length, requests: 1 }
  }
  if (!whole.tooBig) return { ...whole, requests: 1 }
  const top = await fetchShareIndex(link, revision, { depth: 1 })
  if (!top.ok) return { ok: false, error: top.error, requests: 2 }
  // When the top level names its save, all folder reads ask for that same one, so a publish in the
  // middle of the walk cannot mix the files of two saves.
  return readByFolder(link, top.index, top.index.revision ?? revision, maxRequests)
}

async function readByFolder(
  link: string,
  top: ShareIndex,
  revision: string | undefined,
  maxRequests: number,
): Promise<TreeRead> {
  const files = [...top.files]
  const folders = top.folders ?? []
  const queue: Level[] = folders.map(({ path }) => ({ prefix: path }))
  // Counts the refused whole listing and the top level: with a limit of 16, 14 requests are left
  // for folders.
  let requests = 2
  let partial = false
  let error: string | undefined

  async function work(): Promise<void> {
    while (queue.length > 0 && error === undefined) {
      // Reached only while something is queued, so a walk that needs exactly its last request
      // still counts as whole.
      if (requests >= maxRequests) {
        partial = true
        return
      }
      const level = queue.shift()!
      // Counted before the await, so that workers running side by side cannot pass `maxRequests`
      // together.
      requests++
      const read = await fetchShareIndex(link, revision, level)
      if (read.ok) {
        for (const file of read.index.files) files.push(file)
        if (level.depth === 1) for (const { path } of read.index.folders ?? []) queue.push({ prefix: path })
      } else if (read.tooBig && level.depth === undefined) {
        // A folder that is too big goes back in the queue one level deep, and its subfolders are
        // then asked for whole: `a`, then `a` with depth 1, then `a/b`. If the one-level listing
        // is too big as well, the walk ends with an error.
        queue.push({ ...level, depth: 1 })
      } else {
        // Stops each worker before its next request. Reads already under way still finish, but
        // their files are dropped, as the caller gets only the error.
        error = read.error || 'a folder of the link could not be read'
      }
    }
  }

  // A worker that finds the queue empty ends, although another may still add to it: so more rounds follow.
  while (queue.length > 0 && error === undefined && !partial) {
    await Promise.all(Array.from({ length: TREE_PARALLEL }, work))
  }
  if (error !== undefined) return { ok: false, error, requests }
  // Answers arrive in no fixed order; sorting by path makes the result independent of which worker
  // was faster.
  files.sort((a, b) => (a.path < b.path ? -1 : a.path > b.path ? 1 : 0))
  // The two totals differ: `index.bytes` sums the files actually listed, while the outer `bytes`
  // sums the files and folder entries of the top level, and so does not shrink when the walk stops
  // early.
  return {
    ok: true,
    index: {
      ok: true,
      ...(top.slug === undefined ? {} : { slug: top.slug }),
      ...(top.name === undefined ? {} : { name: top.name }),
      count: files.length,
      bytes: sizeOf(files),
      files,
      ...(revision === undefined ? {} : { revision }),
    },
    bytes: sizeOf(top.files) + sizeOf(folders),
    count: partial ? null : files.length,
    ...(partial ? { partial: true } : {}),
    requests,
  }
}

function sizeOf(files: readonly SharedFile[]): number {
  return files.reduce((sum, { size }) => sum + (typeof size === 'number' ? size : 0), 0)
}

function withQuery(address: string, query: URLSearchParams): string {
  return query.size === 0 ? address : `${address}?${query}`
}

const READBACK_REQUESTS = 16
/**
 * The waits add up to 62 seconds, with at most six listings: one at once and one after each wait.
 */
const WAITS_MS = [2, 4, 8, 16, 32].map(seconds => seconds * 1000)

/** What a share link serves after a publish. */
type Served =
  | {
      ok: true
      url: string
      files?: number
      bytes: number
      uploaded: 0
      uploadedBytes: 0
      unchanged?: number
      skipped: []
      served: SharedFile[]
      partial?: true
    }
  | { ok: false; error: string }

/** Waits until a project's link serves the save just published, and tells what it serves. */
export async function publishHosted(
  slug: string,
  { version, waits = WAITS_MS }: { version?: number | undefined; waits?: number[] } = {},
): Promise<Served> {
  const tooOld = await floorRefusal()
  if (tooOld) return { ok: false, error: tooOld.error }
  if (currentShareCredential() === '') return { ok: false, error: 'hosted sharing is not configured in this build' }
  if (!isProjectAddress(slug)) return { ok: false, error: 'bad slug' }
  const list = () => fetchShareTree(`${keptOrigins().share}/f/${slug}`, undefined, { maxRequests: READBACK_REQUESTS })
  let read = await list()
  for (const ms of waits) {
    if (!isBehind(read, version)) break
    await wait(ms)
    read = await list()
  }
  if (!read.ok) return { ok: false, error: `the project is on the vault, but the link is not serving: ${whyNot(read)}` }
  const { index, bytes, count, partial } = read
  return {
    ok: true,
    url: shareLink(slug),
    ...(count === null ? {} : { files: count, unchanged: count }),
    bytes: bytes ?? sizeOf(index.files),
    uploaded: 0,
    uploadedBytes: 0,
    skipped: [],
    served: index.files,
    partial,
  }
}

/** The share site learns of a push a moment after the vault. */
function isBehind(read: TreeRead, version: number | undefined): boolean {
  // Matches the text that `unread` writes, such as "(HTTP 503)": a change of that wording would
  // end the waiting on server errors. A refusal such as HTTP 403 is not waited out.
  if (!read.ok) return read.notFound === true || /HTTP 5\d\d/.test(read.error)
  const served = read.index.version
  // With `version` 7, a link that serves 6 is behind, and one that serves 7 or 8 is not. If either
  // number is unknown there is nothing to compare, so the listing is accepted at once.
  return !read.partial && version !== undefined && typeof served === 'number' && served < version
}

function whyNot(read: TreeRead & { ok: false }): string {
  if (!read.notFound) return read.error || 'no index'
  return 'the link shows the default version (main), and main has no save on the vault yet; switch to main and push it'
}
