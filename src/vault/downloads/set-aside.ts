import { randomBytes } from 'node:crypto'
import { lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { sizeOnDisk } from '../../base/files-and-folders.ts'
import { renameOver } from '../../base/replace-file.ts'
import { shellQuoted } from '../../base/shell-word.ts'
import { fmtSize } from '../../base/sizes.ts'
import { savedPlace } from '../../base/stored-path.ts'
import { firstFew } from '../../base/texts.ts'
import { DOT, repoIdAt } from '../engine/vault-paths.ts'
import { normalViewPath } from '../rules/view-lines.ts'
import { forgetPartial, rememberPartial } from './partial-downloads.ts'

const MOST_RECORDED = 1000

/** Files moved out of the way by one widening, each at its own path inside the folder. */
export type SetAsideRun = { folder: string; files: string[]; bytes: number }

type SetAside = { run: SetAsideRun; stuck: string[] }

/** Moves files out of the way; those that could not be moved are `stuck`. */
export function setAsideFiles(root: string, paths: string[], given?: SetAsideRun): SetAside {
  const run = given ?? newRun(root)
  const moving = filesToMove(root, paths, new Set(run.files))
  if (moving.length === 0) return { run, stuck: [] }
  // On record before anything moves: should this process be killed, the person still finds the files.
  const planned = { files: [...run.files], bytes: run.bytes }
  for (const { path, size } of moving) {
    planned.files.push(path)
    planned.bytes += size
  }
  rememberSetAside(root, { ...run, ...planned })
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

type Moving = { path: string; from: string; size: number }

function filesToMove(root: string, paths: string[], held: Set<string>): Moving[] {
  const isInside = (path: string) => path !== '' && !path.split('/').some(part => part === '.' || part === '..')
  return [...new Set(paths.map(normalViewPath))]
    .filter(path => isInside(path) && !held.has(path))
    .flatMap(path => fileHere(root, path))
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
 * Puts every file back in its place, over what a sync wrote there. Where somebody's own work stands by now (`taken`)
 * that stays. Answers what is left aside, which is kept on record.
 */
export function restoreSetAside(root: string, run: SetAsideRun, taken: ReadonlySet<string>): SetAsideRun | undefined {
  const left = run.files.filter(path => {
    if (taken.has(path)) return true
    const from = join(run.folder, path)
    const to = join(root, path)
    try {
      lstatSync(from)
      mkdirSync(dirname(to), { recursive: true })
      rmSync(to, { recursive: true, force: true })
      renameOver(from, to)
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

function forgetSetAside({ folder }: SetAsideRun): void {
  rmSync(folder, { recursive: true, force: true })
  forgetPartial(folder)
}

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

export function newRun(root: string): SetAsideRun {
  const name = `${Date.now().toString(36)}-${randomBytes(3).toString('hex')}`
  return { folder: join(resolve(root), DOT, 'velloran-set-aside', name), files: [], bytes: 0 }
}
