import { existsSync, mkdirSync, readdirSync, rmdirSync, statSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { sameBytes } from '../../base/file-sha256.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields, words } from '../../base/json-of.ts'
import { refused } from '../../base/refused.ts'
import { moveFolder, renameOver } from '../../base/replace-file.ts'
import { savedPlace } from '../../base/stored-path.ts'
import { isInFolder } from '../../install/path-key.ts'
import { tokenPayload, vaultJwt } from '../cloud/vault-tokens.ts'
import { numberedSibling } from '../copy/clashes/beside/free-names.ts'
import { exchange } from '../copy/files/put-in-place.ts'
import { dropTmp, leftBehind, tmpIn } from '../copy/files/scratch.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { unsettledWords } from '../copy/standing/settled.ts'
import { fullDriveRefusal } from '../engine/free-space.ts'
import { kelm } from '../engine/kelm.ts'
import { looksLikeOption } from '../engine/path-args.ts'
import { stageRun } from '../engine/stage.ts'
import { DOT, DOT_KELM, hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { addFolder } from '../folders/add-folder.ts'
import { copyInside } from '../folders/folder-refusal.ts'
import { copyWhole } from '../folders/whole-folders.ts'
import { forgetWalk, localWalk } from '../never-share/local-walk.ts'
import { DOT_IGNORE, ignoreText } from '../never-share/never-share-list.ts'
import { suggestIgnorePreset } from '../never-share/suggest-preset.ts'
import { projectPeople } from '../projects/access.ts'
import { getShareInfo } from '../projects/cloud-address.ts'
import { teamUnknown } from '../projects/hosted-project.ts'
import { uniqueHome } from '../projects/new-project-folder.ts'
import { addProjectLink, linkFolder, linksListed, optionRefused } from '../projects/project-links.ts'
import { isPublished, projectsNow } from '../projects/projects-file.ts'
import { holdingCopy, STILL_WORKING } from '../turns/holding-copy.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { publishToVault } from './publish.ts'

const NAME_MAX = 80
const NAMED_FILES = 3

type SubprojectCreated =
  | {
      ok: true
      /** The subproject's repository id. */
      project: string
      name: string
      at: string
      /** How many files it took along. */
      moved: number
      copy: string
      link?: string
      saved: boolean
      /** Who is on the project, and not on the subproject: the folder leaves their copies. */
      closedTo?: string[]
    }
  | Refused

/** `copy` is where a subproject lies that was made but did not get to its place. */
type Refused = { ok: false; error: string; copy?: string }

/** Makes a folder of a published project a project of its own, published to the same team and linked in its place. */
export async function createSubproject(root: string, folder: string): Promise<SubprojectCreated> {
  const project = resolve(root)
  const at = linkFolder(folder)
  const unfit = (await linkRefusal(project, at)) ?? folderRefusal(project, at) ?? (await fullDriveRefusal(project))
  if (unfit) return refused(unfit)
  const team = await teamOf(project)
  if (!team) return teamUnknown(repoIdAt(project), 'nothing was made, so the subproject cannot land in the wrong one')
  forgetWalk(project)
  const files = localWalk(project)(at).map(path => path.slice(at.length + 1))
  const name = subprojectName(project, at)
  const copy = uniqueHome(name)
  const made = await makeCopy(project, at, files, copy, name, team)
  if (!made.ok) return { ...made, copy }

  const kept = await placeSubproject(project, at, made.id, { folder: copy, files })
  if (!kept.ok) {
    const error = `the subproject ${name} is published, but it could not be placed at ${at} (${kept.error}); ${kept.where}, and the subproject's copy is at ${copy}`
    return { ok: false, error, copy }
  }
  const { saved = false } = await saveNow(project, `${at} is the subproject ${name}`)
  const link = getShareInfo(copy)?.hostedUrl
  const closedTo = await closedToSome(project, copy)
  return {
    ok: true,
    project: made.id,
    name,
    at,
    moved: files.length,
    copy,
    link,
    saved,
    ...(closedTo.length > 0 && { closedTo }),
  }
}

async function closedToSome(project: string, subproject: string): Promise<string[]> {
  const [around, inside] = await Promise.all([projectPeople(project), projectPeople(subproject)])
  if (!inside.ok) return []
  // Only whoever manages a project is told addresses.
  const oneOf = ({ email, name }: Record<string, unknown>) => words(email) ?? words(name)
  const known = inside.people.map(asFields).map(oneOf)
  return around.people
    .map(asFields)
    .filter(person => !known.includes(oneOf(person)))
    .flatMap(({ email, name }) => words(name) ?? words(email) ?? [])
}

/** Why no link can go there. */
async function linkRefusal(project: string, at: string): Promise<string | undefined> {
  const parts = at.split('/')
  if (parts.some(part => ['', '.', '..'].includes(part))) {
    return 'which folder? a path inside the project, like keys or art/raw'
  }
  if (looksLikeOption(at)) return optionRefused(at).error
  if ([DOT, DOT_KELM, '.velloran'].includes(parts[0]?.toLowerCase() ?? '')) {
    return `${at} is the project's own: a subproject goes at a folder of yours`
  }
  if (!repoIdAt(project) || !isPublished(project)) {
    return 'a subproject goes in a project on our hosting: publish this one first (`quarn push`)'
  }
  // The newest save may have files there that this copy lacks: they would leave the project.
  const unsettled = await unsettledWords(project, { paths: [at], needsNewest: true })
  if (unsettled) return `${unsettled}, then make the subproject`
  const listed = await linksListed(project)
  if (!listed.ok) {
    return `this project's subprojects could not be read, so nothing was made: ${listed.error || 'kelm did not answer'}`
  }
  const place = join(project, at)
  const others = listed.links.map(({ path }) => join(project, path))
  const isTaken = others.some(other => isInFolder(other, place) || isInFolder(place, other))
  return isTaken ? `${at} is already a subproject, or holds one` : undefined
}

/** Why the folder itself cannot become a project. */
function folderRefusal(project: string, at: string): string | undefined {
  const place = join(project, at)
  const found = statSync(place, { throwIfNoEntry: false })
  if (found && !found.isDirectory()) return `${at} is a file: a subproject goes at a folder`
  const inside = projectsNow().projects.find(({ path }) => isInFolder(path, place))
  const held = inside?.name ?? (hasDot(place) || copyInside(place) ? `a ${DOT} folder` : undefined)
  if (held === undefined) return undefined
  return `${at} holds a project of its own (${held}): place that project with \`quarn subprojects add\` instead`
}

/** The team that a project's token names. */
async function teamOf(project: string): Promise<string | undefined> {
  const token = await vaultJwt(repoIdAt(project)).catch(() => null)
  return words(tokenPayload(token ?? '').team)
}

function subprojectName(project: string, at: string): string {
  return `${basename(project)}-${at.replaceAll('/', '-')}`
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-')
    .replace(/-+/g, '-')
    .slice(0, NAME_MAX)
}

/** Copies the folder's files into a project of their own and publishes it. The first project is not touched. */
async function makeCopy(
  project: string,
  at: string,
  files: string[],
  copy: string,
  name: string,
  team: string,
): Promise<{ ok: true; id: string } | Refused> {
  const untouched = 'nothing of this project was touched'
  try {
    mkdirSync(copy, { recursive: true })
    for (const path of files) await copyWhole(join(project, at, path), join(copy, path))
    writeFileSync(join(copy, DOT_IGNORE), `${(await ignoreLines(project)).join('\n')}\n`)
  } catch (error) {
    const why = (error as Error).message
    return refused(
      `the files could not be copied into the subproject (${why}); ${untouched}, and the partial copy is at ${copy}`,
    )
  }
  const added = await addFolder(copy, { name, awaitImport: true })
  const { status, detail } = runtimeOf(copy)
  if (!added.ok || status === 'error') {
    const why = (added.ok ? detail : added.error) || 'refused'
    return refused(`the subproject could not be made (${why}); ${untouched}, the copy is at ${copy}`)
  }
  forgetWalk(copy)
  const there = new Set(localWalk(copy)(''))
  const lost = files.filter(path => !there.has(path))
  if (lost.length > 0) {
    const named = [...lost.slice(0, NAMED_FILES), ...(lost.length > NAMED_FILES ? ['...'] : [])].join(', ')
    return refused(
      `the subproject would not keep ${lost.length} of the files (${named}): ${untouched}, the copy is at ${copy}`,
    )
  }
  const published = await publishToVault(copy, { team, publicLink: false })
  if (!published.ok) {
    const why = published.error || 'refused'
    return refused(`the subproject was made but not published (${why}); ${untouched}, the copy is at ${copy}`)
  }
  const id = repoIdAt(copy)
  if (id) return { ok: true, id }
  return refused(`the subproject was published but its id could not be read; ${untouched}, the copy is at ${copy}`)
}

/** The subproject keeps out what the project keeps out. */
async function ignoreLines(project: string): Promise<string[]> {
  const text = ignoreText(project)
  if (text === null) return (await suggestIgnorePreset(project)).patterns
  return text.split(/\r?\n/).filter(line => line.trim() !== '')
}

/** The files of the folder that the subproject holds, and where it lies. */
type Taken = { folder: string; files: readonly string[] }

/** `where` tells what became of the folder that was there. */
type Placed = { ok: true } | { ok: false; error: string; where: string }

const BACK = "this project's folder is back where it was"
/** A note under this tag tells of a folder set aside, for as long as no link is in its place. */
const TAG = 'unplaced'

/** Puts a link to a subproject where the folder lies whose files it took along. The project is held meanwhile. */
export async function placeSubproject(project: string, at: string, id: string, taken: Taken): Promise<Placed> {
  const placed = await holdingCopy(project, () => placeHeld(project, at, id, taken))
  return placed ?? { ok: false, error: STILL_WORKING, where: BACK }
}

async function placeHeld(project: string, at: string, id: string, taken: Taken): Promise<Placed> {
  const place = join(project, at)
  const kept = join(DOT, 'velloran-subproject-aside', String(Date.now()), basename(at))
  const aside = join(project, kept)
  const note = tmpIn(project, TAG)
  const existed = existsSync(place)
  // Also when the process is stopped meanwhile: nobody would look for the folder there.
  const isBack = () => !existsSync(aside) || movedBack(aside, place)
  process.once('exit', isBack)
  let staged = false
  try {
    if (existed) {
      mkdirSync(dirname(aside), { recursive: true })
      writeJsonAtomic(note, { at, kept })
      moveFolder(place, aside)
    }
    const stage = stageRun(await kelm(project, ['stage', at, '--scan'], { offline: true }))
    staged = stage.ok
    if (!stage.ok && !stage.nothingThere) {
      throw new Error(`the move could not be staged: ${stage.out.trim().slice(-200) || 'kelm refused'}`)
    }
    const linked = await addProjectLink(project, at, id)
    if (!linked.ok) throw new Error(linked.error || 'kelm refused to place it')
    if (existed) await returnOthers(project, aside, place, taken).catch(() => {})
    return { ok: true }
  } catch (error) {
    const where = isBack() ? BACK : `this project's folder is kept at ${aside}`
    if (where === BACK && staged) await kelm(project, ['stage', at, '--scan'], { offline: true })
    return { ok: false, error: (error as Error).message, where }
  } finally {
    process.off('exit', isBack)
    dropTmp(note)
  }
}

/**
 * Puts back a folder whose link was being made by a process that was killed: the next save would delete it. The notes came
 * with the project's folder, which may be somebody else's work: nothing is moved to or from a place outside it.
 */
export function putBackUnplaced(project: string): void {
  for (const note of leftBehind(project, TAG)) {
    const { at, kept } = readFields(note) as { at: string; kept: string }
    try {
      const aside = savedPlace(project, kept)
      if (existsSync(aside) && !movedBack(aside, savedPlace(project, at))) continue
    } catch {
      // It names no places in the project.
    }
    dropTmp(note)
  }
}

function movedBack(aside: string, place: string): boolean {
  try {
    if (existsSync(place)) rmdirSync(place)
    moveFolder(aside, place)
    return true
  } catch {
    return false
  }
}

/**
 * Puts back what the subproject did not take along: never-shared files, and those that were written since it was
 * copied. What cannot be put back stays aside.
 */
async function returnOthers(project: string, aside: string, place: string, { folder, files }: Taken): Promise<void> {
  const taken = new Set(files)
  const onTheWay = new Set(files.flatMap(path => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))))
  let stayed = false
  const putBack = (path: string): void => {
    if (onTheWay.has(path)) {
      for (const name of readdirSync(join(aside, path))) putBack(`${path}/${name}`)
      return
    }
    if (taken.has(path) && isSame(join(aside, path), join(folder, path))) return
    try {
      const was = exchange(project, join(aside, path), join(place, path), false)
      // Whoever writes on meanwhile does so in the file that the subproject has brought.
      const isWritten = was && taken.has(path) && !sameBytes(was, join(folder, path))
      if (isWritten) renameOver(was, join(place, numberedSibling(place, path, new Set())))
      else if (was) dropTmp(was)
    } catch {
      stayed = true
    }
  }
  for (const name of readdirSync(aside)) putBack(name)
  if (!stayed) await rm(dirname(aside), { recursive: true, force: true })
}

/** The copy was made with the times of its original. */
function isSame(original: string, copy: string): boolean {
  const [one, other] = [original, copy].map(file => statSync(file, { throwIfNoEntry: false }))
  return !!one && !!other && one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) < 2
}
