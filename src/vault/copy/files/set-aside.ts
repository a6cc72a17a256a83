import { randomBytes } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { dropEmptyFolders, foldersAbove, isFolder, lstatAt, sizeOnDisk } from '../../../base/files-and-folders.ts'
import { asFields, textOf } from '../../../base/json-of.ts'
import { shellQuoted } from '../../../base/shell-word.ts'
import { fmtSize } from '../../../base/sizes.ts'
import { savedPlace, storedNameProblem } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { forgetPartial, rememberPartial } from '../../downloads/partial-downloads.ts'
import { DOT, repoIdAt } from '../../engine/vault-paths.ts'
import { readPositionNow } from '../../history/position.ts'
import { viewFileText } from '../../history/view-rules-file.ts'
import { isPlainPath } from '../../rules/path-in-project.ts'
import { normalViewPath } from '../../rules/view-lines.ts'
import { noteForTurn, notesLeft, tellNext } from '../../turns/left-behind.ts'
import { exchangeUnedited, fileStamp } from './put-in-place.ts'
import { dropTmp } from './scratch.ts'
import { savedHere } from './unsaved-edits.ts'

/** Files moved out of the way by one operation, each at its own path inside the folder. */
export type SetAsideRun = { folder: string; files: string[]; bytes: number }

type SetAside = { run: SetAsideRun; stuck: string[] }

/** Moves files out of the way; those that could not be moved are `stuck`. */
export function setAsideFiles(root: string, paths: string[], given?: SetAsideRun): SetAside {
  const run = given ?? newSetAsideRun(root)
  const moving = filesToMove(root, paths, new Set(run.files))
  if (moving.length === 0) return { run, stuck: [] }
  // On record before anything moves: should this process be killed, the person still finds the files.
  const planned = { files: [...run.files], bytes: run.bytes }
  for (const { path, size } of moving) {
    planned.files.push(path)
    planned.bytes += size
  }
  rememberSetAside(root, { ...run, ...planned })
  if (!given) noteSetAside(root, run)
  const stuck: string[] = []
  for (const { path, from, size } of moving) {
    const to = join(run.folder, path)
    try {
      mkdirSync(dirname(to), { recursive: true })
      renameSync(from, to)
      run.files.push(path)
      run.bytes += size
    } catch {
      stuck.push(path)
    }
  }
  if (run.files.length === 0) forgetSetAside(run)
  else if (stuck.length > 0) rememberSetAside(root, run)
  return { run, stuck }
}

const SET_ASIDE = 'set-aside'

/** How a copy stood when files went aside: none of them may come back over what has come in their place since. */
type AsideNote = { folder: string; view: string | null; revision?: string | undefined }

export function noteSetAside(root: string, { folder }: SetAsideRun, revision?: string): void {
  const note: AsideNote = { folder: basename(folder), view: viewFileText(root), revision }
  noteForTurn(root, SET_ASIDE, note)
}

/**
 * Takes up what somebody set aside who was killed before they could tell of it. Where the copy has not moved since, it goes
 * back to its place; of the rest the person is told. With `holding`, only what one operation moved together with such a file.
 */
export async function takeUpSetAside(root: string, holding?: (path: string) => boolean): Promise<void> {
  for (const { what, end } of notesLeft(root, SET_ASIDE)) {
    const note = asFields(what) as Partial<AsideNote>
    const name = textOf(note.folder)
    // A note that came with a folder could name all of the history.
    const folder = savedPlace(root, `${ASIDE}/${storedNameProblem(name) ? '-' : name}`)
    const files = await filesBelow(folder)
    if (holding && !files.some(holding)) continue
    if (files.length > 0) {
      const run = { folder, files, bytes: sizeOnDisk(folder).bytes }
      const free = await freeSince(root, files, note)
      const left = restoreSetAside(root, run, path => free.get(path))
      if (left) tellNext(root, `a command was cut short here: ${setAsideWords(left)}`)
    }
    end()
  }
}

async function freeSince(root: string, files: string[], { view, revision }: Partial<AsideNote>): Promise<Free> {
  // Asked first: with its answer the engine has ended what it was killed in, too.
  const here = (await readPositionNow(root))?.revision
  if (viewFileText(root) !== view) return new Map()
  const isUnmoved = revision !== undefined && here === revision
  return freePlaces(root, files, async path => isUnmoved && savedHere(root, path))
}

/** Places that what lies aside may take again, with how they looked then. */
type Free = Map<string, string>

/** Those where nothing lies, or a text that may go. */
export async function freePlaces(
  root: string,
  paths: readonly string[],
  mayGo: (path: string) => Promise<boolean> | boolean,
): Promise<Free> {
  const free: Free = new Map()
  for (const path of paths) {
    const seen = fileStamp(join(root, path))
    if (!lstatAt(join(root, path)) || (await mayGo(path))) free.set(path, seen)
  }
  return free
}

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.flatMap(entry =>
    entry.isFile() ? relative(folder, join(entry.parentPath, entry.name)).split(sep).join('/') : [],
  )
}

const ASIDE = `${DOT}/velloran-set-aside`

export function newSetAsideRun(root: string): SetAsideRun {
  const name = `${Date.now().toString(36)}-${randomBytes(3).toString('hex')}`
  return { folder: join(resolve(root), ASIDE, name), files: [], bytes: 0 }
}

type Moving = { path: string; from: string; size: number }

function filesToMove(root: string, paths: string[], held: Set<string>): Moving[] {
  const lying = paths.map(normalViewPath).filter(isPlainPath)
  return [...new Set(lying.map(path => fileOnTheWay(root, path) ?? path))]
    .filter(path => !held.has(path))
    .flatMap(path => fileHere(root, path))
}

/** A file that lies where a folder of this path has to be. */
function fileOnTheWay(root: string, path: string): string | undefined {
  return foldersAbove(path).find(folder => lstatAt(join(root, folder))?.isFile())
}

/** Nothing for a folder, a link, or what lies behind a link out of the copy. */
function fileHere(root: string, path: string): Moving[] {
  try {
    const from = savedPlace(root, path)
    const stats = lstatSync(from)
    return stats.isFile() ? [{ path, from, size: stats.size }] : []
  } catch {
    return []
  }
}

/**
 * Puts files back in their places, over what a sync wrote there, as long as a place looks as it was `seen`: what somebody has
 * written there since stays, as does what lies where none was seen. Answers what is left aside, which is kept on record.
 */
export function restoreSetAside(
  root: string,
  run: SetAsideRun,
  seen: (path: string) => string | undefined,
): SetAsideRun | undefined {
  const left = run.files.filter(path => {
    const place = seen(path)
    if (place === undefined) return true
    const from = join(run.folder, path)
    try {
      // What lies aside may have come with a folder that somebody sent, as may a link on the way to its place.
      const to = savedPlace(root, path)
      const { mode } = lstatSync(from)
      // One with something in it stays, whoever put that there.
      if (isFolder(to)) dropEmptyFolders(root, to)
      mkdirSync(dirname(to), { recursive: true })
      const back = exchangeUnedited(root, from, to, place, false)
      if (!back) return true
      if (back.was !== undefined) dropTmp(back.was)
      chmodSync(to, mode)
      return false
    } catch (error) {
      console.warn(`[view] ${path} could not be put back from ${run.folder}: ${(error as Error).message}`)
      return true
    }
  })
  if (left.length > 0) {
    const kept = { ...run, files: left, bytes: sizeOnDisk(run.folder).bytes }
    rememberSetAside(root, kept)
    return kept
  }
  forgetSetAside(run)
  return undefined
}

/** What went aside lies elsewhere by now. */
export function forgetSetAside({ folder }: SetAsideRun): void {
  rmSync(folder, { recursive: true, force: true })
  forgetPartial(folder)
}

const MOST_RECORDED = 1000

/** Puts the run on record, so that the person can find it and free its space. */
export function rememberSetAside(root: string, run: SetAsideRun): void {
  rememberPartial({
    path: run.folder,
    repository: repoIdAt(root) ?? '',
    bytes: run.bytes,
    at: Date.now(),
    kind: 'set-aside',
    project: root,
    files: run.files.slice(0, MOST_RECORDED),
  })
}

/** Tells the person where the files in the way went. */
export function setAsideWords({ files, folder, bytes }: SetAsideRun): string {
  const many = files.length > 1
  const what = many ? `${files.length} files on disk were` : `${files.length} file on disk was`
  const went = many ? 'so they were' : 'so it was'
  const them = many ? 'them' : 'it'
  return `${what} in the way (${firstFew(files)}: changed here, or left from before and changed or removed in the cloud since), ${went} set aside at ${folder}, ${fmtSize(bytes)}; nothing was lost: copy ${them} from there to have ${them} back. Only then, \`quarn cache --drop ${shellQuoted(folder)}\` frees the space`
}

/** The refusal when something holds a file that had to move. */
export function inUseWords(stuck: string[]): string {
  const [are, them] = stuck.length > 1 ? ['are', 'them'] : ['is', 'it']
  return `${firstFew(stuck)} ${are} in the way of what comes into view and could not be moved aside: close what holds ${them} and try again; nothing moved`
}
