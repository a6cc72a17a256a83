/*
 * Checks that a share link has caught up with a save that was just published, and reports what the
 * link serves. After the preconditions hold, the link's tree is listed, and listed again after
 * growing pauses while the answer still looks behind. The last listing is then turned into either
 * an error text or a result with counts and files. Nothing is uploaded here, so the upload figures
 * are fixed at zero.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'
import { isProjectAddress } from './resolve-address.ts'
import { shareLink } from './share-links.ts'
import { fetchShareTree, type SharedFile, sizeOf, type TreeRead } from './share-listing.ts'
import { floorRefusal } from './update-required.ts'

/**
 * Handed to each listing as its own limit, so repeated listings do not share one allowance.
 */
const READBACK_REQUESTS = 16
/**
 * Five pauses, 62 seconds in total, allow at most six listings: one at once and one after each
 * pause.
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
    // Stops early once waiting would not help. When the pauses run out, the last listing is used
    // as it stands.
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
  // Only a missing link or a 5xx answer is worth another try; other errors end the waiting at
  // once.
  if (!read.ok) return read.notFound === true || /HTTP 5\d\d/.test(read.error)
  const served = read.index.version
  // With version 7 published, a served 6 means wait, while 7 or 8 is done. Without a version to
  // compare, or with a partial listing, a successful read is accepted immediately.
  return !read.partial && version !== undefined && typeof served === 'number' && served < version
}

function whyNot(read: TreeRead & { ok: false }): string {
  if (!read.notFound) return read.error || 'no index'
  return 'the link shows the default version (main), and main has no save on the vault yet; switch to main and push it'
}
