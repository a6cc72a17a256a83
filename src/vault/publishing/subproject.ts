import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { words } from '../../base/json-of.ts'
import { refused } from '../../base/refused.ts'
import { isInFolder } from '../../install/path-key.ts'
import { tokenPayload } from '../cloud/token-relay.ts'
import { vaultJwt } from '../cloud/vault-tokens.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { fullDriveRefusal } from '../engine/free-space.ts'
import { looksLikeOption } from '../engine/path-args.ts'
import { DOT, DOT_KELM, hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { addFolder } from '../folders/add-folder.ts'
import { copyInside } from '../folders/folder-refusal.ts'
import { copyWhole } from '../folders/whole-folders.ts'
import { readPositionNow } from '../history/position.ts'
import { forgetWalk, localWalk } from '../never-share/local-walk.ts'
import { DOT_IGNORE, ignoreText } from '../never-share/never-share-list.ts'
import { suggestIgnorePreset } from '../never-share/suggest-preset.ts'
import { getShareInfo } from '../projects/cloud-address.ts'
import { TEAM_UNKNOWN } from '../projects/hosted-project.ts'
import { linkFolder, linksListed, optionRefused } from '../projects/links.ts'
import { uniqueHome } from '../projects/new-project-folder.ts'
import { isPublished, projectsNow } from '../projects/projects-file.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { placeSubproject } from './place-subproject.ts'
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
  if (!team) {
    return refused(`${TEAM_UNKNOWN}: nothing was made, so the subproject cannot land in the wrong one`)
  }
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
  return { ok: true, project: made.id, name, at, moved: files.length, copy, link, saved }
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
  const position = await readPositionNow(project)
  if (position?.tip && position.tip !== position.revision)
    return 'this copy is on an older save: get up to date first, then make the subproject'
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
    .replace(/[^a-z0-9._-]+/g, '-')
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
