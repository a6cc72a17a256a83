import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { sizeOnDisk } from '../../base/files-and-folders.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { asFields, asList } from '../../base/json-of.ts'
import { removeWhole } from '../../base/remove-whole.ts'
import { moveFolder, replaceFile } from '../../base/replace-file.ts'
import { systemProgram } from '../../base/run-program.ts'
import { isInFolder, movedAlong, pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import type { RefusedClone } from '../engine/from-above.ts'

/** A download cut short, or files that a narrower view set aside: kept so that nothing is fetched twice. */
type PartialDownload = {
  path: string
  repository: string
  bytes: number
  at: number
  kind?: 'set-aside'
  /** Of files set aside: the copy they belong to, and at most the first 1000 of their paths. */
  project?: string
  files?: string[]
}

/** A refused clone that left more than this is worth carrying on from. */
const PARTIAL_KEEP_BYTES = 8 * 1024 * 1024

const CLONE_PATH = /(?:^|[\\/])\.velloran-partial-[0-9a-f]{32}(?:-[a-z0-9]+)?$/i
const SET_ASIDE_PATH = /[\\/]\.quarn[\\/]velloran-set-aside[\\/][a-z0-9]+-[0-9a-f]+$/i

/** Every entry of the record; one that names any other folder is no entry of ours. */
export function readPartials(): PartialDownload[] {
  const list = readJsonOr<unknown>(recordPath(), null)
  return asList(list).filter(isPartial)
}

function isPartial(value: unknown): value is PartialDownload {
  const { path, kind } = asFields(value)
  return typeof path === 'string' && (kind === 'set-aside' ? SET_ASIDE_PATH : CLONE_PATH).test(path)
}

/** Changes the record while no other process does. */
function changePartials(change: (list: PartialDownload[]) => PartialDownload[]): void {
  try {
    mkdirSync(dirname(recordPath()), { recursive: true })
    withFileLock(recordPath(), () => replaceFile(recordPath(), JSON.stringify(change(readPartials()), null, 2)))
  } catch (error) {
    console.warn(`[clone] the record of downloads set aside could not be written: ${(error as Error).message}`)
  }
}

function recordPath(): string {
  return join(vaultHost().userDataDir(), 'partial-downloads.json')
}

/** Keeps an entry in place of any other for the same folder. */
export function rememberPartial(entry: PartialDownload): void {
  changePartials(list => [...list.filter(({ path }) => !isSame(path, entry.path)), entry])
}

export function forgetPartial(path: string): void {
  if (readPartials().some(entry => isSame(entry.path, path)))
    changePartials(list => list.filter(entry => !isSame(entry.path, path)))
}

/** Knows what was set aside in a folder that was moved by where it is now. */
export function movePartials(from: string, to: string): void {
  if (!readPartials().some(({ path }) => isInFolder(path, from))) return
  changePartials(list =>
    list.map(({ project, ...entry }) => ({
      ...entry,
      path: movedAlong(entry.path, from, to),
      ...(project !== undefined && { project: movedAlong(project, from, to) }),
    })),
  )
}

/** What a folder set aside was recorded to hold. */
export function partialBytes(path: string): number {
  return readPartials().find(entry => isSame(entry.path, path))?.bytes ?? 0
}

/** The downloads set aside whose folder still exists; the others are forgotten. */
export function partialDownloads(): PartialDownload[] {
  const isThere = ({ path }: PartialDownload) => existsSync(path)
  const list = readPartials()
  if (!list.every(isThere)) changePartials(now => now.filter(isThere))
  return list.filter(isThere)
}

type Dropped = { ok: true; dropped: PartialDownload[] } | { ok: false; dropped: []; error: string }

/** The files of a person that were set aside in a folder: mostly nobody has them besides. */
export function setAsideIn(given: string): PartialDownload | undefined {
  return partialDownloads().find(({ path, kind }) => kind === 'set-aside' && given !== '' && isSame(path, given.trim()))
}

/** Deletes what is set aside in one folder, or all downloads that were cut short: those can be had again. */
export async function dropPartialDownload(given: string): Promise<Dropped> {
  const target = given.trim()
  const isAll = target.toLowerCase() === 'all'
  const kept = partialDownloads().filter(({ kind }) => !isAll || kind !== 'set-aside')
  const selected = isAll ? kept : kept.filter(({ path }) => target !== '' && isSame(path, target))
  if (selected.length === 0) {
    const error =
      kept.length > 0
        ? `no download set aside at ${target}: \`quarn cache\` lists them`
        : 'no download is set aside on this computer'
    return { ok: false, dropped: [], error }
  }
  const dropped: typeof selected = []
  for (const one of selected) if (await isDeleted(one.path)) dropped.push(one)
  if (dropped.length === 0) {
    return { ok: false, dropped: [], error: 'the set-aside copy could not be deleted (in use?)' }
  }
  changePartials(list => list.filter(entry => !dropped.some(({ path }) => isSame(path, entry.path))))
  return { ok: true, dropped }
}

async function isDeleted(path: string): Promise<boolean> {
  try {
    await removeWhole(path)
    return true
  } catch (error) {
    console.warn(`[clone] ${path} could not be dropped: ${(error as Error).message}`)
    return false
  }
}

/** The hidden folder in which a cut-short clone waits beside its destination. */
export function partialClone(parent: string, repository: string, viewKey: string): string {
  const id = repository.replace(/[^0-9a-f]/gi, '').slice(0, 32)
  return join(parent, `.velloran-partial-${id}${viewKey && `-${viewKey}`}`)
}

/** Names the view file among an engine's arguments by its content; a clone is carried on only under the same view. */
export function viewKeyOf(args: readonly string[]): string {
  const at = args.indexOf('--view')
  if (at < 0) return ''
  try {
    return createHash('sha256')
      .update(readFileSync(args[at + 1] ?? ''))
      .digest('hex')
      .slice(0, 12)
  } catch {
    return 'unread'
  }
}

/** Hides a folder where its leading dot does not, or shows it again. */
export function hideFolder(path: string, hidden = true): void {
  if (process.platform !== 'win32') return
  try {
    execFileSync(systemProgram('attrib'), [hidden ? '+h' : '-h', path], {
      windowsHide: true,
      stdio: 'ignore',
    })
  } catch {}
}

/** Moves a cut-short clone into its hidden folder, in place of an older part, and records it. */
export function setCloneAside(destination: string, aside: string, repository: string, bytes: number): void {
  rmSync(aside, { recursive: true, force: true })
  moveFolder(destination, aside)
  hideFolder(aside)
  rememberPartial({ path: aside, repository, bytes, at: Date.now() })
}

/** Clears what a refused clone left before it is made again; a large part is set aside instead. */
export async function clearRefusedClone({ destination, existedBefore, repository, args }: RefusedClone): Promise<void> {
  if (existedBefore || !existsSync(destination)) return
  try {
    const bytes = repository ? sizeOnDisk(destination).bytes : 0
    if (repository && bytes > PARTIAL_KEEP_BYTES) {
      const aside = partialClone(dirname(resolve(destination)), repository, viewKeyOf(args))
      setCloneAside(destination, aside, repository, bytes)
      return
    }
  } catch {}
  await removeWhole(destination).catch(() => {})
}

function isSame(one: string, other: string): boolean {
  return pathKey(one) === pathKey(other)
}
