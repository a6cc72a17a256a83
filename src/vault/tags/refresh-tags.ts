import { setTimeout as wait } from 'node:timers/promises'
import { pause } from '../../base/pause.ts'
import { isRecent } from '../../base/times.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { type LocalFiles, placeHere } from './follow-moved-files.ts'
import { applyChanges, sortedEntries } from './tag-changes.ts'
import { changeCopy, emptyCopy, readCopy } from './tag-copy.ts'
import { changesIn, type FetchedTags, type TagCopy, type TagIO, type WholeTags } from './tag-records.ts'

/** For this long after a write the vault may answer reads that do not have it yet. */
const WRITE_TRAIL_MS = 30_000
const TRAIL_WAIT_MS = 1200

export type Refreshed = { ok: boolean; changed: boolean; version: number; error?: string }

/** Brings the kept tags up to date from the vault. When it cannot be asked they stay as they are. */
export async function refreshTags(io: TagIO, files?: LocalFiles): Promise<Refreshed> {
  const old = readCopy(io.root)
  const trail = trailOf(old)
  const version = old?.version ?? 0
  let fetched = await io.fetchCopy(old?.etag ?? null, version > 0 ? version : null)
  if (versionIn(fetched) < trail) {
    await wait(TRAIL_WAIT_MS)
    fetched = await io.fetchCopy(null, null)
    if (versionIn(fetched) < trail && old) return { ok: true, changed: false, version }
  }
  if (fetched.status === 'error') return { ok: false, changed: false, version, error: fetched.error }
  if (fetched.status === 304) {
    return old ? keepNewer(io, old, old, false, files) : { ok: true, changed: false, version: 0 }
  }
  if ('body' in fetched) {
    const changed = !old || old.version !== fetched.body.version || old.etag !== fetched.etag
    return keepNewer(io, old, wholeCopy(old, fetched.body, fetched.etag), changed, files)
  }
  const { since, version: now, changes } = fetched.changes
  if (!old || since !== old.version) return refreshWhole(io, files)
  const next = { ...applyChanges(old, changes, now), etag: fetched.etag }
  return keepNewer(io, old, next, next.version !== old.version, files)
}

async function refreshWhole(io: TagIO, files?: LocalFiles): Promise<Refreshed> {
  const old = readCopy(io.root)
  const version = old?.version ?? 0
  const fetched = await io.fetchCopy(null, null)
  if (fetched.status === 'error') return { ok: false, changed: false, version, error: fetched.error }
  if (!('body' in fetched)) return { ok: true, changed: false, version }
  const changed = !old || old.version !== fetched.body.version
  return keepNewer(io, old, wholeCopy(old, fetched.body, fetched.etag), changed, files)
}

function wholeCopy(old: TagCopy | null, body: WholeTags, etag: string | null): TagCopy {
  const { version, files, folders, saves, colours } = body
  return {
    ...emptyCopy(),
    etag,
    version,
    ...sortedEntries({ files, folders, saves }),
    colours,
    ...(old && { here: old.here }),
  }
}

/** Places and writes a refreshed copy, unless another process wrote a newer one since `old` was read. */
async function keepNewer(
  io: TagIO,
  old: TagCopy | null,
  next: TagCopy,
  changed: boolean,
  files?: LocalFiles,
): Promise<Refreshed> {
  const placed = await placeHere(io, next, files)
  await pause()
  let newer: TagCopy | null = null
  changeCopy(io.root, now => {
    newer = newerOnDisk(old, now, next.version)
    return newer ? null : { ...placed, fetchedAt: Date.now() }
  })
  const kept = newer as TagCopy | null
  return kept ? { ok: true, changed: false, version: kept.version } : { ok: true, changed, version: next.version }
}

function newerOnDisk(old: TagCopy | null, now: TagCopy | null, version: number): TagCopy | null {
  if (!now || now === old) return null
  const same = (['version', 'etag', 'written', 'writtenAt'] as const).every(field => now[field] === old?.[field])
  return !same && (now.version > version || (now.written ?? 0) > version) ? now : null
}

function trailOf(old: TagCopy | null): number {
  return old?.written && isRecent(old.writtenAt ?? 0, WRITE_TRAIL_MS) ? old.written : 0
}

/** The version of an answer; one without any is behind nothing. */
function versionIn(fetched: FetchedTags): number {
  if (fetched.status !== 200) return Number.POSITIVE_INFINITY
  return 'body' in fetched ? fetched.body.version : fetched.changes.version
}

/** Takes the vault's ring about changed tags into the kept ones; reads them only when the ring does not fit. */
export async function applyTagRing(
  io: TagIO,
  ring: BellMessage,
  files?: LocalFiles,
): Promise<Refreshed & { read: boolean }> {
  const copy = readCopy(io.root)
  const seq = Number(ring.seq)
  if (copy && Array.isArray(ring.changes) && copy.version === ring.prev && Number.isInteger(seq)) {
    const next = { ...applyChanges(copy, changesIn(ring.changes), seq), etag: null }
    const placed = await placeHere(io, next, files)
    let fits = false
    changeCopy(io.root, now => {
      fits = now === copy
      return fits ? placed : null
    })
    // Somebody else changed the copy meanwhile: the ring is judged against theirs.
    return fits ? { ok: true, changed: true, version: seq, read: false } : applyTagRing(io, ring, files)
  }
  if (copy && copy.version >= seq) return { ok: true, changed: false, version: copy.version, read: false }
  return { ...(await refreshTags(io, files)), read: true }
}
