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
import { cutKelm } from '../engine/scrub.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { dirBytes } from '../history/dir-bytes.ts'
import { projectLinks } from '../projects/links.ts'
import { folderNameFor } from '../projects/project-names.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { accessWords } from './access-words.ts'
import { noteClone } from './arriving.ts'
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

/** Clones in one engine run, or carries on from one cut short; answers why it did not come. */
export async function cloneInOneRun(
  to: Omit<Job, 'options'> & { repository: string },
  args: string[],
): Promise<Failed | null> {
  const job = { ...to, options: {} }
  const run = await cloneOrCarryOn(job, args)
  return run.ok && hasDot(job.destination) ? null : cutShort(job, args, run)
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

/** The history first, and then the files; a clone set aside only lacks files. */
function runClone(job: Job, args: string[], aside: string | undefined, signal?: AbortSignal): Promise<KelmResult> {
  const { repository, parent, destination, address } = job
  return keptWhenStopped(job, args, signal, async stop => {
    const options = { scopeTo: repository, signal: stop }
    if (aside) return carryOn(job, aside, stop)
    if (!repository) return kelmTransfer(parent, ['clone', address, destination, ...args], options)
    const history = await kelmTransfer(parent, ['clone', '--bare', address, destination, ...args], options)
    if (!history.ok) return history
    const files = await kelmTransfer(destination, ['sync', '@LATEST', '--reset'], options)
    return files.ok ? files : { ok: false, out: `${history.out}\n${files.out}` }
  })
}

function cloneOrCarryOn(job: Job, args: string[]): Promise<KelmResult> {
  const { repository, parent, destination, address } = job
  const aside = repository && partialClone(parent, repository, viewKeyOf(args))
  return keptWhenStopped(job, args, undefined, stop =>
    aside && hasDot(aside)
      ? carryOn(job, aside, stop)
      : kelmTransfer(parent, ['clone', address, destination, ...args], { scopeTo: repository, signal: stop }),
  )
}

async function carryOn({ repository, destination }: Job, aside: string, signal: AbortSignal): Promise<KelmResult> {
  try {
    renameSync(aside, destination)
  } catch (error) {
    return { ok: false, out: `the clone set aside could not be resumed: ${(error as Error).message}` }
  }
  forgetPartial(aside)
  return kelmTransfer(destination, ['sync', '@LATEST', '--reset'], { scopeTo: repository, signal })
}

/** Should this process be stopped or killed while the engine runs, what came by then waits for the next try. */
async function keptWhenStopped(
  job: Job,
  args: string[],
  signal: AbortSignal | undefined,
  run: (stop: AbortSignal) => Promise<KelmResult>,
): Promise<KelmResult> {
  const { parent, destination, repository } = job
  const endNote = repository && noteClone(destination, partialClone(parent, repository, viewKeyOf(args)), repository)
  const stopping = new AbortController()
  const keep = () => {
    stopping.abort()
    keepPart(job, args)
    if (endNote) endNote()
  }
  // Before the one that clears the new folder.
  process.prependOnceListener('exit', keep)
  try {
    return await run(AbortSignal.any(signal ? [stopping.signal, signal] : [stopping.signal]))
  } finally {
    process.off('exit', keep)
    if (endNote) endNote()
  }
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
  const view = keepingView([])
  if (!view.ok) return view
  try {
    const run = await cloneOrCarryOn(job, view.args)
    if (!run.ok || !hasDot(job.destination)) return await cutShort(job, view.args, run)
    return { ok: true, watch, limited: { bytes: stop.bytes, limit: stop.limit } }
  } finally {
    view.done()
  }
}

/** What a failed clone has fetched waits for the next try, when it is known whose it is. */
async function cutShort(job: Job, args: string[], run: KelmResult): Promise<Failed> {
  const { destination, parent, repository, options } = job
  const [silent, again] = options.address
    ? ['could not reach the sender', 'the same link added']
    : ['could not reach the vault', 'the same project cloned']
  if (!repository || run.ok || !hasDot(destination)) {
    await clear(destination)
    return { ok: false, error: cutKelm(run.out, 0, 200) || silent }
  }
  const reason = DISK_FULL.test(run.out)
    ? 'the disk filled before the clone finished'
    : cutKelm(run.out, 0, 160) || silent
  const aside = keepPart(job, args)
  if (!aside) {
    await clear(destination)
    return { ok: false, code: 'stopped', error: reason }
  }
  const { path, bytes } = aside
  const error = `${reason}. What it fetched, ${fmtSize(bytes)}, is set aside at ${path}: ${again} into ${parent} again carries on from it, and \`quarn cache --drop "${path}"\` frees the space`
  return { ok: false, code: 'stopped', error, aside }
}

/** Sets aside what a clone has fetched so far; nothing when there is none, or when it cannot be moved. */
function keepPart(
  { destination, parent, repository }: Job,
  args: string[],
): { path: string; bytes: number } | undefined {
  if (!repository || !hasDot(destination)) return undefined
  const path = partialClone(parent, repository, viewKeyOf(args))
  const bytes = dirBytes(destination)
  try {
    setCloneAside(destination, path, repository, bytes)
    return { path, bytes }
  } catch {
    return undefined
  }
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
