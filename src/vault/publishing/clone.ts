import { renameSync } from 'node:fs'
import { resolve } from 'node:path'
import { fmtSize } from '../../base/sizes.ts'
import { subprojectWords } from '../cloud/cloud-words.ts'
import { downloadLimitGet } from '../cloud/engine-settings.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { diskBytesFor, headWeight, type WeighedSubproject } from '../downloads/download-check.ts'
import { forgetPartial, partialBytes, partialClone, setCloneAside, viewKeyOf } from '../downloads/partial-downloads.ts'
import { freeBytesFor } from '../engine/free-space.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { kelmTransfer } from '../engine/kelm-transfer.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { scrubKelm } from '../engine/scrub.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { dirBytes } from '../history/dir-bytes.ts'
import { projectLinks } from '../projects/links.ts'
import { folderNameFor } from '../projects/project-names.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { accessWords } from './access-words.ts'
import { deleteFolder } from './delete-folder.ts'
import { copyNotComing, copyOnItsWay } from './early-reads.ts'
import { inNewFolder } from './new-folder.ts'
import { registerCopy } from './register-copy.ts'
import { type SizeStop, type SizeWatch, watchSize, weighKept } from './size-watch.ts'
import { type CloneView, givenView, keepingView, WHOLE_VIEW } from './view-file.ts'

const DISK_FULL = /no space left|not enough space|disk full|disk is full|ENOSPC/i

export type CloneOptions = {
  folderName?: string | undefined
  /** What the link named: an address or a repository id. */
  address?: string | undefined
  repository?: string | undefined
  /** Keep only these. */
  keep?: { path: string; dir: boolean }[] | undefined
  /** A view file to follow. */
  view?: string | undefined
  /** Every file; otherwise the copy holds its history and file list only. */
  take?: 'all' | undefined
  /** Every file, whatever the download limit says. */
  force?: boolean | undefined
}

export type Cloned =
  | {
      ok: true
      path: string
      accessOnly?: true
      /** Bytes still to get, when they are known. */
      toGet?: number | null
      /** The whole was over the download limit, so no file came. */
      limited?: { bytes: number; limit: number }
      subprojects?: WeighedSubproject[]
      note?: string
      lane?: 'clone'
    }
  | {
      ok: false
      error: string
      code?: string
      bytes?: number
      free?: number | null
      subprojects?: WeighedSubproject[]
      /** What was fetched waits here for the next try. */
      aside?: { path: string; bytes: number }
    }

type Failed = Cloned & { ok: false }

/** What one clone works with. */
type Job = {
  /** The repository as the engine is to find it. */
  address: string
  parent: string
  destination: string
  repository: string | undefined
  options: CloneOptions
}

/** Brings a repository of the vault into a new folder and registers it as a project. */
export function cloneFromVault(address: string, given: string, options: CloneOptions = {}): Promise<Cloned> {
  const parent = resolve(given)
  const { repository } = options
  const name = options.folderName ?? folderNameFor(options.address ?? address.split('/').at(-1) ?? '')
  return inNewFolder(parent, name, destination => cloneTo({ address, parent, destination, repository, options }))
}

async function cloneTo(job: Job): Promise<Cloned> {
  const view = viewFor(job.options)
  if (!view.ok) return view
  const accessOnly = holdsNothing(job.options)
  try {
    if (job.repository) copyOnItsWay(job.destination, job.repository)
    const landed = await bringDown(job, view.args)
    if (!landed.ok) {
      copyNotComing(job.destination)
      return landed
    }
    return await welcome(job, landed, accessOnly)
  } finally {
    view.done()
  }
}

function holdsNothing({ keep, view, take, force }: CloneOptions): boolean {
  return !keep?.length && !view && take !== 'all' && !force
}

function viewFor(options: CloneOptions): CloneView {
  if (options.keep?.length) return keepingView(options.keep)
  if (options.view) return givenView(options.view)
  return holdsNothing(options) ? keepingView([]) : WHOLE_VIEW
}

type Landed = { ok: true; watch?: SizeWatch | undefined; limited?: { bytes: number; limit: number } }

/** Clones, or carries on a clone set aside; what does not fit, or is cut short, is cleared or kept for the next try. */
async function bringDown(job: Job, args: string[]): Promise<Landed | Failed> {
  const { repository, parent, destination } = job
  const aside = repository && partialClone(parent, repository, viewKeyOf(args))
  const fetched = aside && hasDot(aside) ? partialBytes(aside) : undefined
  const watch = await sizeWatchFor(job, fetched ?? 0)
  const run = await runClone(job, args, aside && fetched !== undefined ? aside : undefined, watch?.signal)
  watch?.end()
  if (run.ok && hasDot(destination)) return { ok: true, watch }
  const putBack = () => clearOrPutBack(job, aside || undefined, fetched)
  if (watch?.stop?.code === 'no_room') return noRoom(watch, watch.stop, await putBack())
  if (watch?.stop?.code === 'over_limit') {
    await putBack()
    return withoutFiles(job, watch, watch.stop)
  }
  return cutShort(job, args, run)
}

async function sizeWatchFor(job: Job, fetched: number): Promise<SizeWatch | undefined> {
  const { repository, parent, options } = job
  const { keep } = options
  if (!repository || options.view || holdsNothing(options)) return undefined
  const limit = options.force ? null : downloadLimitGet().limit
  const room = { free: await freeBytesFor(parent), disk: await diskBytesFor(parent), fetched, limit }
  return keep?.length
    ? watchSize(
        signal => weighKept(repository, keep, signal),
        room,
        'size not known yet: the vault could not weigh the chosen folders',
      )
    : watchSize(signal => headWeight(repository, signal), room, 'size not known yet')
}

async function runClone(
  job: Job,
  args: string[],
  aside: string | undefined,
  signal?: AbortSignal,
): Promise<KelmResult> {
  const { repository, parent, destination, address } = job
  const options = { scopeTo: repository, signal }
  if (aside) {
    try {
      renameSync(aside, destination)
    } catch (error) {
      return { ok: false, out: `the clone set aside could not be resumed: ${(error as Error).message}` }
    }
    forgetPartial(aside)
    return kelmTransfer(destination, ['sync', '@LATEST', '--reset'], options)
  }
  if (!repository) return kelmTransfer(parent, ['clone', address, destination, ...args], options)
  const history = await kelmTransfer(parent, ['clone', '--bare', address, destination, ...args], options)
  if (!history.ok) return history
  const files = await kelmTransfer(destination, ['sync', '@LATEST', '--reset'], options)
  return files.ok ? files : { ok: false, out: `${history.out}\n${files.out}` }
}

/** A clone that was carried on goes back to where it waited; a fresh one is deleted. Answers whether a part is kept. */
async function clearOrPutBack(
  { destination, repository }: Job,
  aside: string | undefined,
  fetched?: number,
): Promise<boolean> {
  if (aside && repository && fetched !== undefined && hasDot(destination)) {
    try {
      setCloneAside(destination, aside, repository, fetched)
      return true
    } catch {}
  }
  await clear(destination)
  return false
}

async function clear(destination: string): Promise<void> {
  try {
    await deleteFolder(destination)
  } catch (error) {
    console.warn(`[clone] ${destination}: what the clone left was not removed: ${(error as Error).message}`)
  }
}

function noRoom({ weight }: SizeWatch, stop: SizeStop & { code: 'no_room' }, partKept: boolean): Failed {
  const { bytes, free } = stop
  const subprojects = weight?.subprojects.length ? weight.subprojects : undefined
  const parts = subprojects
    ? ` (the project ${fmtSize(weight?.own ?? 0)}, its subprojects: ${subprojectWords(subprojects)})`
    : ''
  const words =
    stop.words ?? `this brings down ${fmtSize(bytes)}${parts} and this disk has ${fmtSize(free)} free: nothing moved`
  const error = partKept ? `${words} (the part set aside before is kept)` : words
  return { ok: false, code: 'no_room', error, bytes, free, ...(subprojects ? { subprojects } : {}) }
}

/** The whole is over the download limit: the copy comes with its history and file list only. */
async function withoutFiles(
  job: Job,
  watch: SizeWatch,
  stop: SizeStop & { code: 'over_limit' },
): Promise<Landed | Failed> {
  const { repository, parent, destination } = job
  const view = keepingView([])
  if (!view.ok) return view
  try {
    const aside = repository && partialClone(parent, repository, viewKeyOf(view.args))
    const options = { scopeTo: repository }
    const run =
      aside && hasDot(aside)
        ? await runClone(job, view.args, aside)
        : await kelmTransfer(parent, ['clone', job.address, destination, ...view.args], options)
    if (!run.ok || !hasDot(destination)) return cutShort(job, view.args, run)
    return { ok: true, watch, limited: { bytes: stop.bytes, limit: stop.limit } }
  } finally {
    view.done()
  }
}

/** What a failed clone has fetched waits for the next try, when it is known whose it is. */
async function cutShort({ destination, parent, repository }: Job, args: string[], run: KelmResult): Promise<Failed> {
  const said = scrubKelm(run.out)
  if (!repository || run.ok || !hasDot(destination)) {
    await clear(destination)
    return { ok: false, error: said.slice(0, 200) || 'could not reach the sender' }
  }
  const reason = DISK_FULL.test(run.out)
    ? 'the disk filled before the clone finished'
    : said.slice(0, 160) || 'could not reach the sender'
  const path = partialClone(parent, repository, viewKeyOf(args))
  const bytes = dirBytes(destination)
  try {
    setCloneAside(destination, path, repository, bytes)
  } catch {
    await clear(destination)
    return { ok: false, code: 'stopped', error: reason }
  }
  const error = `${reason}. What it fetched, ${fmtSize(bytes)}, is set aside at ${path}: the same link added into ${parent} again carries on from it, and \`quarn cache --drop "${path}"\` frees the space`
  return { ok: false, code: 'stopped', error, aside: { path, bytes } }
}

/** Takes a copy in that has landed, once it is known to be the one that was asked for. */
async function welcome(job: Job, { watch, limited }: Landed, accessOnly: boolean): Promise<Cloned> {
  const { destination, options } = job
  const wrong = wrongCopy(job)
  if (wrong) {
    copyNotComing(destination)
    await clear(destination)
    return { ok: false, error: wrong }
  }
  const repository = repoIdAt(destination)!
  forgetRepoId(destination)
  const listed = registerCopy({ folder: destination, repository, address: await linkAddress(options.address) })
  if (!listed.ok) return listed
  const weight = accessOnly ? await headWeight(repository) : watch?.weight
  const subprojects = weight?.subprojects.length ? await placed(destination, weight.subprojects) : undefined
  const answer = { ok: true as const, path: destination, ...(subprojects ? { subprojects } : {}) }
  if (accessOnly) {
    const toGet = weight?.bytes ?? null
    return { ...answer, accessOnly, toGet, note: accessWords(listed.name, toGet) }
  }
  const note = options.view ? "the size of this view is not known: its rules are kelm's to read" : watch?.note
  return { ...answer, ...(limited ? { limited } : {}), ...(note ? { note } : {}) }
}

function wrongCopy({ destination, repository }: Job): string | null {
  const landed = repoIdAt(destination)
  if (!landed) return 'the clone landed without a repository id'
  if (!repository || landed === repository) return null
  return `the vault handed over a different repository (${landed}) than the link names (${repository})`
}

/** The project's address, also for a link that named its repository id. */
async function linkAddress(named: string | undefined): Promise<string | null> {
  const address = named?.toLowerCase() ?? null
  if (!address || !/^[0-9a-f]{32}$/.test(address)) return address
  const found = await resolveHostedAddress(address)
  return found.ok ? (found.slug ?? null) : null
}

/** Tells each subproject's folder in the copy. */
async function placed(folder: string, subprojects: WeighedSubproject[]): Promise<WeighedSubproject[]> {
  const listed = await projectLinks(folder)
  const links = listed.ok ? listed.links : []
  return subprojects.map(subproject => {
    const path = links.find(({ project }) => project === subproject.project)?.path
    return path === undefined ? subproject : { ...subproject, path }
  })
}
