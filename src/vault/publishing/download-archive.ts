import { closeSync, openSync, readSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { isDiskFull, makeFolders } from '../../base/files-and-folders.ts'
import { readFields } from '../../base/json-file.ts'
import { asFields, asList, fieldsOf, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { renameOver } from '../../base/replace-file.ts'
import { textOfAnswer, tryLater } from '../cloud/ask-cloud.ts'
import { clientHeaders } from '../cloud/client-identity.ts'
import {
  parseShareUrl,
  type ShareLink,
  shareLink,
  shareRead,
  vaultRouteOf,
  webLinkRefusal,
} from '../cloud/share-links.ts'
import { insideProjectRefusal } from '../folders/folder-refusal.ts'
import { outgoing } from '../history/outgoing.ts'
import { readSaves } from '../history/read-saves.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { goneRefusal } from '../projects/gone-on-vault.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

type ArchiveWish = Omit<ArchiveOptions, 'save'> & {
  out: string
  /** Its number, with or without a leading "v", or its id; the newest when absent. */
  save?: string | number
}

/** Downloads one save of a hosted project as an archive. */
export async function archiveProject(root: string, wish: ArchiveWish): Promise<Archived> {
  const record = projectOf(projectsNow(), root)
  if (!record) return refused('project not found')
  const gone = await goneRefusal(record)
  if (gone) return gone
  if (!(record.vaultAt || record.hostedUrl)) {
    return refused('an archive is read from the hosted project: push it first (`quarn push`)')
  }
  const out = resolve(wish.out)
  const inside = insideProjectRefusal(record.path, out, 'archive')
  if (inside) return refused(inside)
  const number = /^v?(\d+)$/i.exec(String(wish.save ?? '').trim())?.[1]
  if (number === undefined) {
    const newest = await archiveLink(shareLink(slugFor(record.path)), { ...wish, out })
    // A cloud copy that was brought back shows nothing before the next push.
    const isSilent = !newest.ok && newest.code === 'not_found' && wish.save === undefined
    return isSilent ? refused('the cloud does not show its files yet: push it first (`quarn push`)') : newest
  }
  const save = await saveNumbered(record.path, Number(number))
  if (!save) {
    return refused(`no save ${number} on the branch this copy is on: \`quarn log\` lists them`)
  }
  const made = await archiveLink(shareLink(slugFor(record.path)), { ...wish, out, save })
  if (made.ok || made.code !== 'not_found') return made
  const { saves } = await outgoing(record.path)
  return saves.some(({ signature }) => signature === save)
    ? refused(`save ${number} is not in the cloud yet: push it first (\`quarn push\`)`)
    : made
}

/** Downloads one save of any share link as an archive. */
export function archiveLink(link: string, { out, save: given, ...options }: ArchiveWish): Promise<Archived> {
  const save = String(given ?? '').trim()
  return archiveHosted(link, out, { ...options, ...(save && { save }) })
}

/** The id of a save of the branch that the copy is on. */
async function saveNumbered(root: string, number: number): Promise<string | undefined> {
  const read = await readSaves(root, { count: 1, revision: `@${number}` }, { offline: true })
  return read.rows.find(({ version }) => version === number)?.signature
}

const PLANNING_MS = 1000
const MOST_PLANNING_WAITS = 900
const MOST_STALLS = 3
const END_PIECE = 1024 * 1024

type ArchiveOptions = {
  format?: 'zip' | 'tar'
  /** A save of the link: its number or its id. */
  save?: string
  onPlanning?: (entries: number) => void
  onProgress?: (bytes: number, total: number) => void
}

type Archived =
  | {
      ok: true
      file: string
      bytes: number
      name: string
      save: string
      format: 'zip' | 'tar'
      entries: number
      resumed: boolean
    }
  | { ok: false; error: string; code?: string }

type Plan = { ok: true; address: string; total: number; name: string; save: string; entries: number }

/** Downloads a link's files as one archive; what a cut connection leaves is carried on from. */
export async function archiveHosted(link: string, out: string, options: ArchiveOptions = {}): Promise<Archived> {
  const { format = 'zip' } = options
  const file = resolve(out)
  try {
    const refusal = webLinkRefusal(link)
    if (refusal) return { ok: false, error: refusal }
    const share = parseShareUrl(link)
    if (!share) return { ok: false, error: 'that does not look like a share link (expected .../s/<name>)' }
    const named = options.save === undefined ? undefined : await linkSave(share, options.save)
    if (named && !named.ok) return named
    const plan = await planned(share, format, named?.revision, options.onPlanning)
    if (!plan.ok) return plan
    makeFolders(dirname(file))
    // Two that write the same part would mix what they bring.
    const fetched = await withHeldFileLock(`${file}.part`, () => download(share, plan, file, options), 0)
    if (!fetched.ok) return fetched
    const { total: bytes, name, save, entries } = plan
    return { ok: true, file, bytes, name, save, format, entries, resumed: fetched.resumed }
  } catch (error) {
    const isTaken = error instanceof LockNotHad
    return { ok: false, error: isTaken ? `${file} is being downloaded already` : (error as Error).message }
  }
}

/** The save of a link that a person named by its number or its id. */
async function linkSave(
  share: ShareLink,
  named: string,
): Promise<{ ok: true; revision: string } | { ok: false; error: string }> {
  const save = named.trim().replace(/^v/i, '')
  if (/^[0-9a-f]{6,64}$/i.test(save) && !/^\d+$/.test(save)) return { ok: true, revision: save.toLowerCase() }
  if (!/^\d+$/.test(save)) {
    return { ok: false, error: `no save named ${named.trim()}: give its number (from quarn log) or its id` }
  }
  const answer = await shareRead(share.slug, vaultRouteOf(share, 'history.json'))
  const { revisions } = fieldsOf(await textOfAnswer(answer))
  if (!answer.ok)
    return {
      ok: false,
      error: `the link's history could not be read (HTTP ${answer.status})${tryLater(answer.status)}`,
    }
  const saves = asList(revisions).map(asFields)
  const revision = words(saves.find(({ number }) => Number(number) === Number(save))?.revision)
  if (revision) return { ok: true, revision }
  const error = `save ${save} is not among this link's newest saves (its default branch): name an older one by its id from the link's history`
  return { ok: false, error }
}

async function planned(
  share: ShareLink,
  format: 'zip' | 'tar',
  revision: string | undefined,
  onPlanning: ArchiveOptions['onPlanning'],
): Promise<Plan | Refused> {
  const route = `${vaultRouteOf(share, 'zip.json')}${revision ? `?at=${revision}` : ''}`
  let answer = await shareRead(share.slug, route)
  let said = fieldsOf(await textOfAnswer(answer))
  while (answer.status === 202 && said.code === 'planning') {
    onPlanning?.(plannedEntries(said))
    await wait(PLANNING_MS)
    answer = await shareRead(share.slug, route)
    said = fieldsOf(await textOfAnswer(answer))
  }
  if (!answer.ok || said.ok !== true) return unplanned(answer.status, said)
  const archive = format === 'tar' ? asFields(said.tar) : said
  const url = words(archive.url)
  if (!url || typeof archive.total !== 'number') {
    return { ok: false, error: `this deployment serves no ${format} archive` }
  }
  const { pathname, search } = new URL(url, share.origin)
  return {
    ok: true,
    address: share.origin + pathname + search,
    total: archive.total,
    name: words(archive.name) ?? `${share.slug}.${format}`,
    save: words(said.save) ?? revision ?? '',
    entries: Number(said.entries) || 0,
  }
}

function unplanned(status: number, said: Record<string, unknown>): Refused {
  if (status === 404) {
    const error = 'no such link, or no such save in it (its owner may have removed it)'
    return { ok: false, code: 'not_found', error }
  }
  if (status === 403) return { ok: false, code: 'refused', error: words(said.error) ?? 'this link refused the archive' }
  return refusalIn(said, `the archive could not be planned (HTTP ${status})${tryLater(status)}`)
}

function refusalIn(said: Record<string, unknown>, otherwise: string): Refused {
  const code = words(said.code)
  return { ok: false, error: words(said.error) ?? otherwise, ...(code === undefined ? {} : { code }) }
}

/** The part that lies beside the archive until it is whole, with a note of where it comes from. */
class Part {
  readonly path: string
  readonly note: string

  constructor(file: string) {
    this.path = `${file}.part`
    this.note = `${file}.part.json`
  }

  get size(): number {
    return statSync(this.path, { throwIfNoEntry: false })?.size ?? 0
  }

  /** A power cut may leave a file as long as it was to be, with zeros where nothing had been written yet. */
  dropBlankEnd(): void {
    const file = openSync(this.path, 'r')
    const piece = Buffer.alloc(END_PIECE)
    let end = this.size
    for (let last = -1; last < 0 && end > 0; ) {
      const start = Math.max(0, end - END_PIECE)
      last = piece.subarray(0, readSync(file, piece, 0, end - start, start)).findLastIndex(byte => byte !== 0)
      end = start + last + 1
    }
    closeSync(file)
    truncateSync(this.path, end)
  }

  /** The tag of the archive this part was cut from, when it came from this address. */
  tagFor(address: string): string {
    const { url, etag } = readFields(this.note)
    return url === address && typeof etag === 'string' ? etag : ''
  }

  keepNote(url: string, etag: string): void {
    writeFileSync(this.note, JSON.stringify({ url, etag }))
  }

  drop(): void {
    rmSync(this.path, { force: true })
    rmSync(this.note, { force: true })
  }
}

async function download(
  share: ShareLink,
  { address, total }: Plan,
  file: string,
  { onPlanning, onProgress }: ArchiveOptions,
): Promise<{ ok: true; resumed: boolean } | Refused> {
  const part = new Part(file)
  let etag = part.tagFor(address)
  if (etag !== '' && part.size > 0) part.dropBlankEnd()
  let start = etag !== '' && part.size < total ? part.size : 0
  let resumed = false
  let planningWaits = 0
  let stalls = 0
  let furthest = start
  while (stalls < MOST_STALLS) {
    const range: Record<string, string> = start > 0 && etag !== '' ? { range: `bytes=${start}-`, 'if-range': etag } : {}
    const answer = await shareRead(share.slug, address, { ...clientHeaders(), 'accept-encoding': 'identity', ...range })
    if (answer.status !== 200 && answer.status !== 206) {
      const said = fieldsOf(await textOfAnswer(answer))
      if (said.code === 'planning') onPlanning?.(plannedEntries(said))
      if (answer.status !== 202 || said.code !== 'planning' || planningWaits >= MOST_PLANNING_WAITS) {
        return refusalIn(said, `the archive could not be read (HTTP ${answer.status})${tryLater(answer.status)}`)
      }
      planningWaits++
      await (await shareRead(share.slug, vaultRouteOf(share, 'zip.json'))).body?.cancel()
      await wait(PLANNING_MS)
      continue
    }
    if (answer.status === 200) {
      start = 0
    } else if (!continues(answer, start, total, etag)) {
      await answer.body?.cancel()
      part.drop()
      const error = 'the archive answered a different range than the part asked for; it was started over: run it again'
      return { ok: false, error }
    } else {
      resumed = true
    }
    etag = answer.headers.get('etag') ?? etag
    part.keepNote(address, etag)
    await append(answer, part.path, start, total, bytes => onProgress?.(bytes, total))
    start = part.size
    if (start >= total) break
    stalls = start > furthest ? 0 : stalls + 1
    furthest = Math.max(furthest, start)
  }
  if (start !== total) {
    const error = `the download stopped at ${start} of ${total} bytes: run it again to pick up where it stopped`
    return { ok: false, error }
  }
  renameOver(part.path, file)
  rmSync(part.note, { force: true })
  return { ok: true, resumed }
}

/** Whether an answer goes on exactly where the part ends, in the same archive. */
function continues(answer: Response, start: number, total: number, etag: string): boolean {
  const [, from, to, whole] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(answer.headers.get('content-range') ?? '') ?? []
  const sameArchive = (answer.headers.get('etag') ?? etag) === etag
  return sameArchive && Number(from) === start && Number(to) >= start && Number(whole) === total
}

/**
 * Writes an answer's body to the part, from `start` on. A connection that breaks leaves what had come, and one that goes
 * on past the total is left: it could fill the disk.
 */
async function append(
  answer: Response,
  part: string,
  start: number,
  total: number,
  onBytes: (bytes: number) => void,
): Promise<void> {
  const file = await open(part, start > 0 ? 'a' : 'w')
  let bytes = start
  try {
    for await (const piece of answer.body ?? []) {
      await file.writeFile(piece)
      bytes += piece.length
      onBytes(bytes)
      if (bytes > total) break
    }
  } catch (error) {
    if (isDiskFull(error)) throw error
  } finally {
    await file.close()
  }
}

function plannedEntries(said: Record<string, unknown>): number {
  return Number(asFields(said.planning).entries) || 0
}
