import { existsSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { isId } from '../src/base/ids.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { timeAsked } from '../src/base/times.ts'
import { isInFolder, pathKey, realPlace } from '../src/install/path-key.ts'
import type { AskedPlace } from '../src/vault/actions/runner-place.ts'
import { pathKinds } from '../src/vault/copy/files/file-hashes.ts'
import { copyAround, hasDot } from '../src/vault/engine/vault-paths.ts'
import { halfMadeRefusal } from '../src/vault/folders/folder-for-copy.ts'
import { unreadHistory } from '../src/vault/history/here-else-on-vault.ts'
import { vaultPosition } from '../src/vault/history/position.ts'
import { saveNamed } from '../src/vault/history/save-named.ts'
import type { ProjectRecord } from '../src/vault/projects/project-record.ts'
import { projectsNow, whyListIsClosed } from '../src/vault/projects/projects-file.ts'
import { nearest } from '../src/vault/rules/nearest-word.ts'
import { takeToldNext, takeUpLeft } from '../src/vault/turns/left-behind.ts'
import { advise, projectShown, refuse, refuseCall, refuseFirstFor, shown } from './answer.ts'
import { adviseAbout } from './name-project-in-advice.ts'
import { spelledAsSaved, spelledOnDisk } from './path-named.ts'

/** The project a command is about, and the words that are left of its arguments. */
export type Asked = {
  project: ProjectRecord
  root: string
  /** Whether the person named it; otherwise the current folder lies in it. */
  named: boolean
  rest: string[]
}

/**
 * Does a command's work on its project: the one that the words name, by its name or its folder, else the one that the
 * current folder lies in. A word that names none is refused: it was meant for another project than the one around.
 */
export async function inProject(words: (string | undefined)[], work: (asked: Asked) => Promise<void>): Promise<void> {
  await onlyWhenThere(onlyProject(words.filter(word => word !== undefined)), work)
}

/** The same for a project whose folder may be gone. */
export async function inListedProject(
  words: (string | undefined)[],
  work: (asked: Asked) => Promise<void>,
): Promise<void> {
  await onlyWhenFound(onlyProject(words.filter(word => word !== undefined)), work)
}

/** The same for a command that takes more words after the project. */
export async function inProjectWith(words: string[], work: (asked: Asked) => Promise<void>): Promise<void> {
  await onlyWhenThere(projectFor(words), work)
}

/** The same for a command whose other words are paths: a word that could be either is not guessed at. */
export async function inProjectAt(words: string[], work: (asked: Asked) => Promise<void>): Promise<void> {
  await onlyWhenThere(projectFor(words, process.cwd(), true), work)
}

/** The same for a command whose last word says what becomes of the project. Where only the project is named, it asks for that. */
export async function inProjectButLast(
  words: string[],
  question: (project: string) => string,
  work: (asked: Asked, last: string) => Promise<void>,
): Promise<void> {
  const alone = words.length === 1 ? onlyProject(words) : undefined
  if (typeof alone === 'object' && alone.named) return refuseCall(question(shellWord(words[0]!)))
  await inProject(words.slice(0, -1), asked => work(asked, words.at(-1)!))
}

/** The project when the words name it and nothing else, or why not. */
export function onlyProject(words: string[], here = process.cwd()): Asked | string {
  const found = projectFor(words, here)
  if (typeof found === 'string' || found.rest.length === 0) return found
  if (found.named) return `one project at a time, without ${found.rest.map(shown).join(' ')}`
  return `${unknownWords(found.rest[0]!)}: \`quarn list\` shows them`
}

type AroundWork = (asked: Asked, work: () => Promise<void>) => Promise<void>
let aroundWork: AroundWork = (_, work) => work()

/** What programs that change projects do around each command's work on one. */
export function setAroundWork(around: AroundWork): void {
  aroundWork = around
}

async function onlyWhenThere(found: Asked | string, work: (asked: Asked) => Promise<void>): Promise<void> {
  if (typeof found === 'string') return refuse(found)
  const { root, project, named } = found
  adviseAbout(project, named)
  if (existsSync(root)) await takeUpLeft(root)
  const missing = missingWords(project)
  if (missing !== undefined) return refuse(missing)
  refuseFirstFor(() => missingWords(project))
  advise(takeToldNext(root))
  await aroundWork(found, () => work(found))
}

/** Why nothing can be done in a project whose folder, or the history in it, is gone; with the way on. */
function missingWords({ path, name, vaultAt }: ProjectRecord): string | undefined {
  const forget = `\`quarn forget ${shellWord(path)}\``
  const drive = 'If it lies on a drive that was taken out, connect that again'
  if (!existsSync(path)) {
    return `the folder of ${shown(name)} is not there: ${shown(path)}. ${drive}; if it was moved, \`quarn init <its new place>\` takes it up there; ${forget} takes it off the list`
  }
  if (hasDot(path)) return undefined
  if (vaultAt)
    return `${shown(path)} holds no history now. ${drive}; else move that folder away, and after ${forget}, \`quarn clone ${shellWord(name)} --into ${shellWord(dirname(path))} --all\` brings it back there`
  return `${shown(path)} holds no history now. ${drive}; else \`quarn init ${shellWord(path)}\` begins a new one`
}

async function onlyWhenFound(found: Asked | string, work: (asked: Asked) => Promise<void>): Promise<void> {
  if (typeof found === 'string') return refuse(found)
  adviseAbout(found.project, found.named)
  await work(found)
}

/** The project that the words ask for, or why there is none. */
export function projectFor(words: string[], here = process.cwd(), paths = false): Asked | string {
  // A script whose variable is empty does not mean the whole folder.
  if (paths && words.includes('')) return 'one of the names is empty: name a file, or . for all of them'
  const [first, ...rest] = words
  const around = projectAround(here)
  const isProject = rest.length > 0 && first !== undefined && isFolderOf(around, resolve(here, first))
  const isPath = paths && !isProject && around !== undefined && first !== undefined && isPathHere(first, around, here)
  const named = first === undefined || isPath === 'surely' ? [] : projectsNamed(first, here)
  if (named.length > 1) {
    const places = named.map(({ path }) => shown(path)).join(', ')
    return `${shown(first!)} names ${named.length} projects: give the folder of one (${places})`
  }
  const [project] = named
  if (project && isPath)
    return `${shown(first!)} names a project and a path here: write ./${shown(first!)} for the path`
  if (project) return { project, root: project.path, named: true, rest }
  const elsewhere = paths && first !== undefined ? projectElsewhere(resolve(here, first), around) : undefined
  if (elsewhere)
    return { project: elsewhere, root: elsewhere.path, named: true, rest: fromRoot(elsewhere.path, words, here) }
  if (around) return { project: around, root: around.path, named: false, rest: words }
  const closed = whyListIsClosed()
  if (closed !== undefined) return closed
  const asked = resolve(here, first ?? '')
  if (first === undefined || (existsSync(asked) && copyAround(asked))) return noProjectWords(asked)
  return `${unknownWords(first)}, and this folder is in none: \`quarn list\` shows them`
}

function unknownWords(word: string): string {
  const names = projectsNow().projects.map(({ name }) => name)
  const like = names.find(name => name.toLowerCase().startsWith(`${word.toLowerCase()} `)) ?? nearest(word, names)
  return `no project is named ${shown(word)}${like === undefined ? '' : ` (did you mean ${shown(shellWord(like))}?)`}`
}

function noProjectWords(here: string): string {
  const folder = copyAround(here)
  if (folder === undefined)
    return 'this folder is in no project: name one (`quarn list`), or make it one (`quarn init`)'
  const listed = projectAround(folder)
  if (isFolderOf(listed, folder))
    return `${shown(here)} lies in the project ${projectShown(listed!.name)}: name that one`
  const around = projectAround(dirname(folder))
  if (around)
    return `${shown(folder)} is a project of its own that lies in ${projectShown(around.name)}: move it out, then \`quarn init <its new place>\` takes it up with all its saves`
  const halfMade = halfMadeRefusal(folder)
  if (halfMade) return halfMade
  return `${shown(folder)} holds a project's history, but is not on your list, as after a move by hand: \`quarn init ${shellWord(folder)}\` takes it up with all its saves`
}

/** Paths as the project knows them. One that leads out of it ends the command. */
export function projectPaths(asked: Asked, paths: string[], here = process.cwd()): string[] {
  const { root, project } = asked
  const spelled = spelledOnDisk(root)
  return paths.map(path => {
    const place = placeAsked(asked, path, here)
    if (!isInFolder(place, root)) throw new Error(`${shown(path)} is not in the project ${projectShown(project.name)}`)
    return spelled(relative(root, place).split(sep)).join('/') || '.'
  })
}

/** One path as a save spells it: the disk may have another file there, which it can't tell from this one by letter case. */
export async function savedPath(asked: Asked, typed: string, save?: string): Promise<string> {
  const { root } = asked
  const path = projectPaths(asked, [typed])[0]!
  const exact = relative(root, placeAsked(asked, typed)).split(sep).join('/')
  const isAnother = exact !== path && exact !== '' && (await pathKinds(root, [exact], save))?.has(exact)
  return isAnother ? exact : spelledAsSaved(root, path, save)
}

/** Where a path leads: a person means the current folder's, or the project's own when they named it. */
export function placeAsked({ root, named }: Asked, path: string, here = process.cwd()): string {
  return placeIn(root, resolve(named ? root : here, path))
}

/**
 * A place as the list names the project's folder. A link may lead to either of them, as from a home folder to another
 * disk: a shell names a path as somebody went there, and the system the current folder without any link.
 */
function placeIn(root: string, place: string): string {
  if (isInFolder(place, root)) return place
  return join(root, relative(realPlace(root), join(realPlace(dirname(place)), basename(place))))
}

function isFolderOf(project: ProjectRecord | undefined, folder: string): boolean {
  return project !== undefined && pathKey(placeIn(project.path, folder)) === pathKey(project.path)
}

/** The project that a path lies in, if that is not the one around the person. */
function projectElsewhere(place: string, around: ProjectRecord | undefined): ProjectRecord | undefined {
  const isHere = around !== undefined && isInFolder(placeIn(around.path, place), around.path)
  return isHere ? undefined : projectAround(place)
}

/** Words as if the person had named the project first. What is no path, such as a save, stays as it is. */
function fromRoot(root: string, words: string[], here: string): string[] {
  return words.map(word => {
    const place = placeIn(root, resolve(here, word))
    return isInFolder(place, root) || existsSync(place) ? relative(root, place) : word
  })
}

function projectAround(folder: string): ProjectRecord | undefined {
  const around = projectsNow().projects.filter(({ path }) => isInFolder(folder, path))
  if (around.length > 0) return around.sort((a, b) => b.path.length - a.path.length)[0]
  const copy = copyAround(folder)
  return copy === undefined ? undefined : projectsLinkedTo(copy)[0]
}

/**
 * The projects whose listed places lead to a copy through links. Only asked for a copy that is there: a listed place may
 * be on a drive that is away, which can take long to say so.
 */
function projectsLinkedTo(copy: string): ProjectRecord[] {
  const key = pathKey(realPlace(copy))
  return projectsNow().projects.filter(({ path }) => pathKey(realPlace(path)) === key)
}

function projectsNamed(word: string, here: string): ProjectRecord[] {
  const { projects } = projectsNow()
  const folder = resolve(here, word)
  const keys = [pathKey(folder), pathKey(realPlace(folder))]
  const listed = projects.filter(({ path }) => keys.includes(pathKey(path)))
  const byFolder = listed.length === 0 && hasDot(folder) ? projectsLinkedTo(folder) : listed
  if (byFolder.length > 0) return byFolder
  const name = word.toLowerCase()
  const byName = projects.filter(project => project.name.toLowerCase() === name)
  if (byName.length > 0 || /[/\\]/.test(word)) return byName
  // A further copy has a name of its own, since its folder is called as the first one's.
  return projects.filter(({ path, copyLabel }) => copyLabel === undefined && basename(path).toLowerCase() === name)
}

/** Whether a word is a path in the project around the current folder: surely, when it is written as a path. */
function isPathHere(word: string, around: ProjectRecord, here: string): 'surely' | boolean {
  const path = placeIn(around.path, resolve(here, word))
  if (isAbsolute(word) || !isInFolder(path, around.path)) return false
  return /^\.|[/\\]/.test(word) ? 'surely' : existsSync(path)
}

/** A command to try next: with the project if the person named it, since the current folder may lie in another one. */
export function callFor({ named, project }: Asked, command: string, ...words: string[]): string {
  return ['quarn', command, ...(named ? [shellWord(project.name)] : []), ...words].join(' ')
}

/** The save that a command is asked for, the copy's own unless one is named. One that is not there is refused. */
export async function saveAsked(asked: Asked, command: string, named?: string): Promise<string | undefined> {
  const save = named ? await saveNamed(asked.root, named) : (await vaultPosition(asked.root))?.revision
  if (!save) await refuseUnfound(asked, noSaveWords(asked, command, named))
  return save ?? undefined
}

/** Refuses since something was not found in a copy's history; where that can't be read, it says so: both look the same. */
export async function refuseUnfound({ root }: Pick<Asked, 'root'>, why: string): Promise<void> {
  refuse((await unreadHistory(root)) ?? why)
}

/** What a command takes that would pass over further words. */
export const ONE_SAVE = 'one path and one save, with a time in quotes, as in "2027-01-31 14:05"'

/** Why a command that takes a path and a save finds no such save: people give the two the other way round, too. */
export function noSaveWords(asked: Asked, command: string, save = ''): string {
  const [path = ''] = asked.rest
  if (/^#?\d+$/.test(path) && save !== '' && save !== path)
    return `the save goes behind the path: ${callFor(asked, command, shellWord(save), path)}`
  if (timeAsked(save) !== null) return `nothing was saved in this project by ${save}: \`quarn log\` lists its saves`
  return `no save ${save} in this project: \`quarn log\` lists them`
}

/**
 * Does a command's work on what runners and secrets belong to: a team, or the project that the words name. A machine
 * that only runs a project's actions may have no copy of it, so its repository id names it too.
 */
export async function atPlace(
  words: string[],
  team: string | undefined,
  work: (place: AskedPlace) => Promise<void>,
): Promise<void> {
  if (team !== undefined) {
    if (words.length > 0) refuseCall('a team or a project?')
    else await work({ team })
  } else await inActionProject(words, project => work({ project }))
}

/** The same for what only projects have; a project is given by its folder, or by its repository id. */
export async function inActionProject(words: string[], work: (project: string) => Promise<void>): Promise<void> {
  if (words.length === 1 && isId(words[0])) await work(words[0])
  else await inProject(words, ({ root }) => work(root))
}

type CutWords = { place: string[]; verb: string | undefined; rest: string[] }

/** Cuts a command's words at its verb, which may have the project before it. */
export function cutAtVerb(words: readonly string[], verbs: readonly string[]): CutWords {
  const at = words.findIndex((word, index) => index < 2 && verbs.includes(word))
  if (at < 0) return { place: [...words], verb: undefined, rest: [] }
  return { place: words.slice(0, at), verb: words[at], rest: words.slice(at + 1) }
}
