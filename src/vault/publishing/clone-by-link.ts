import { resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import { fmtSize } from '../../base/sizes.ts'
import { pathKey } from '../../install/path-key.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { accessWords } from '../copy/moves/take-download.ts'
import { diskBytesFor, downloadLimitGet, unknownSizeVerdict } from '../downloads/download-limit.ts'
import {
  type HeadWeight,
  headWeight,
  keptWeight,
  subprojectWords,
  type WeighedSubproject,
} from '../downloads/download-weight.ts'
import { freeBytesFor } from '../engine/free-space.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { inNewFolder } from '../folders/folder-for-copy.ts'
import { askBranchesEarly, branchesAsked } from '../history/read-branches.ts'
import { folderNameFor } from '../projects/new-project-folder.ts'
import { projectLinks } from '../projects/project-links.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { askTagsEarly, dropEarlyTags } from '../tags/tag-link.ts'
import { askBatchEarly, dropEarlyBatch } from '../team/since-start.ts'
import {
  type CloneFailed,
  type CloneJob,
  type CloneView,
  clearClone,
  clearOrPutBack,
  cloneHistoryFirst,
  cloneInOneRun,
  cutShort,
  givenView,
  keepingView,
  partSetAside,
  WHOLE_VIEW,
} from './clone-run.ts'
import { registerCopy } from './register-copy.ts'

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
  | CloneFailed

type Job = CloneJob & { options: CloneOptions }

/** Brings a repository of the vault into a new folder and registers it as a project. */
export function cloneFromVault(address: string, given: string, options: CloneOptions = {}): Promise<Cloned> {
  const parent = resolve(given)
  const { repository } = options
  const byLink = !!options.address
  const name = options.folderName ?? folderNameFor(options.address ?? address.split('/').at(-1) ?? '')
  return inNewFolder(parent, name, destination =>
    cloneTo({ address, parent, destination, repository, byLink, options }),
  )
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

/** A copy is on its way: what it reads of the vault first is asked beside its clone. */
function copyOnItsWay(root: string, repository: string): void {
  askBranchesEarly(root, repository)
  askBatchEarly(root, repository)
  void askTagsEarly(root, repository)
}

/** A copy that was announced does not come: nothing is to take the answers. */
function copyNotComing(root: string): void {
  branchesAsked.delete(pathKey(root))
  dropEarlyBatch(root)
  dropEarlyTags(root)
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
async function bringDown(job: Job, args: string[]): Promise<Landed | CloneFailed> {
  const part = partSetAside(job, args)
  const watch = await sizeWatchFor(job, part?.bytes ?? 0)
  const run = await cloneHistoryFirst(job, args, part, watch?.signal)
  watch?.end()
  if (run.ok && hasDot(job.destination)) return { ok: true, watch }
  if (watch?.stop?.code === 'no_room') return noRoom(watch, watch.stop, await clearOrPutBack(job, part))
  if (watch?.stop?.code === 'over_limit') {
    await clearOrPutBack(job, part)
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

/** Why a clone that is running may not go on. */
type SizeStop =
  | { code: 'no_room'; bytes: number; free: number; words?: string }
  | { code: 'over_limit'; bytes: number; limit: number }

type SizeWatch = {
  /** Stops the clone. */
  signal: AbortSignal
  stop?: SizeStop
  weight?: HeadWeight
  note?: string
  /** Ends the weighing when the clone has ended. */
  end(): void
}

type Room = {
  free: number | null
  disk: number | null
  /** What was fetched before, of a clone that is carried on. */
  fetched: number
  limit: number | null
}

/** Weighs a project as it is cloned, and stops the clone once it is known not to fit. */
function watchSize(
  weigh: (signal: AbortSignal) => Promise<HeadWeight | null>,
  { free, disk, fetched, limit }: Room,
  unknownNote: string,
): SizeWatch {
  const cloning = new AbortController()
  const weighing = new AbortController()
  const watch: SizeWatch = { signal: cloning.signal, end: () => weighing.abort() }
  const stop = (why: SizeStop) => {
    watch.stop = why
    cloning.abort()
  }
  void weigh(weighing.signal).then(weight => {
    if (weighing.signal.aborted) return
    if (!weight) {
      const verdict = unknownSizeVerdict(free, disk)
      if (verdict.go) watch.note = unknownNote
      else stop({ code: 'no_room', bytes: 0, free: verdict.free, words: verdict.error })
      return
    }
    watch.weight = weight
    const { bytes } = weight
    if (free !== null && Math.max(0, bytes - fetched) > free) stop({ code: 'no_room', bytes, free })
    else if (limit !== null && bytes > limit) stop({ code: 'over_limit', bytes, limit })
  })
  return watch
}

/** Weighs the chosen folders and files of a project's newest save. */
async function weighKept(
  repository: string,
  entries: readonly { path: string }[],
  signal: AbortSignal,
): Promise<HeadWeight | null> {
  const save = (await headWeight(repository, signal))?.signature
  if (!save) return null
  const bytes = await keptWeight(route => vaultGet(repository, route, signal), save, entries)
  return bytes === null ? null : { own: bytes, bytes, subprojects: [], signature: save }
}

function noRoom({ weight }: SizeWatch, stop: SizeStop & { code: 'no_room' }, partKept: boolean): CloneFailed {
  const { bytes, free } = stop
  const subprojects = weight?.subprojects.length ? weight.subprojects : undefined
  const parts = subprojects
    ? ` (the project ${fmtSize(weight?.own ?? 0)}, its subprojects: ${subprojectWords(subprojects)})`
    : ''
  const words =
    stop.words ?? `this brings down ${fmtSize(bytes)}${parts} and this disk has ${fmtSize(free)} free: nothing moved`
  const error = partKept ? `${words} (the part set aside before is kept)` : words
  return { ok: false, code: 'no_room', error, bytes, free, subprojects }
}

/** The whole is over the download limit: the copy comes with its history and file list only. */
async function withoutFiles(
  job: Job,
  watch: SizeWatch,
  stop: SizeStop & { code: 'over_limit' },
): Promise<Landed | CloneFailed> {
  const view = keepingView([])
  if (!view.ok) return view
  try {
    const notCloned = await cloneInOneRun(job, view.args)
    return notCloned ?? { ok: true, watch, limited: { bytes: stop.bytes, limit: stop.limit } }
  } finally {
    view.done()
  }
}

/** Takes a copy in that has landed, once it is known to be the one that was asked for. */
async function welcome(job: Job, { watch, limited }: Landed, accessOnly: boolean): Promise<Cloned> {
  const { destination, options } = job
  const wrong = wrongCopy(job)
  if (wrong) {
    copyNotComing(destination)
    await clearClone(destination)
    return { ok: false, error: wrong }
  }
  const repository = repoIdAt(destination)!
  forgetRepoId(destination)
  const listed = await registerCopy({ folder: destination, repository, address: await linkAddress(options.address) })
  if (!listed.ok) return listed
  const weight = accessOnly ? await headWeight(repository) : watch?.weight
  const subprojects = weight?.subprojects.length ? await placed(destination, weight.subprojects) : undefined
  const answer = { ok: true as const, path: destination, subprojects }
  if (accessOnly) {
    const toGet = weight?.bytes ?? null
    return { ...answer, accessOnly, toGet, note: accessWords(listed.name, toGet) }
  }
  const note = options.view ? "the size of this view is not known: its rules are kelm's to read" : watch?.note
  return { ...answer, limited, note }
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
  if (!isId(address)) return address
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
