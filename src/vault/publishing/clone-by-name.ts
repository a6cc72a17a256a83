import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { refused } from '../../base/refused.ts'
import { shellWord } from '../../base/shell-word.ts'
import { realPlace } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { fetchShares, type SharesEntry } from '../cloud/cloud-projects.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { accessWords } from '../copy/moves/take-download.ts'
import { type DownloadRefused, downloadRefusal } from '../downloads/download-limit.ts'
import { headWeight, type WeighedSubproject } from '../downloads/download-weight.ts'
import { freeBytesFor } from '../engine/free-space.ts'
import { kelmTransfer } from '../engine/kelm.ts'
import { cutKelm } from '../engine/output/error-words.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { inNewFolder } from '../folders/folder-for-copy.ts'
import { removeProject } from '../folders/remove-project.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { saveSignature } from '../history/save-named.ts'
import { folderNameFor, managedRoot } from '../projects/new-project-folder.ts'
import { type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { ensureRepoId, forgetRepoId, repoIdOf } from '../projects/repo-id.ts'
import { cloneInOneRun, keepingView, WHOLE_VIEW } from './clone-run.ts'
import { registerCopy } from './register-copy.ts'

type InstallOptions = {
  /** Make another copy of a project that is here already. */
  further?: boolean | undefined
  /** The folder of a project whose copy is lost: the new one takes its place on the list. */
  insteadOf?: string | undefined
  branch?: string | undefined
  /** Start at this save: its number or its id. */
  at?: string | undefined
  /** Every file; otherwise the copy holds its history and file list only. */
  take?: 'all' | undefined
  /** Bring down more than the download limit. */
  yes?: boolean | undefined
}

type Installed =
  | {
      ok: true
      path: string
      accessOnly?: true
      toGet?: number | null
      note?: string
      further?: true
      branch?: string | null
    }
  | Refused

type Refused = DownloadRefused & { subprojects?: WeighedSubproject[] }

/** Brings a cloud project of the account here by its name. */
export async function installFromVault(given: string, into?: string, options: InstallOptions = {}): Promise<Installed> {
  const name = given.trim()
  if (name === '') return refused("install what? Give the project's name.")
  const found = await findProject(name)
  if (!found.ok) return found
  const { project, folderName } = found
  const parent = realPlace(into || managedRoot())
  const installed = projectOf(projectsNow(), join(parent, folderName))
  // Another project that is called the same only has the folder's name.
  const isLost = (copy: ProjectRecord) => copy.path === options.insteadOf
  if (installed && !isLost(installed) && isCopyOf(project.repositoryId, installed))
    return refused(missingCopyWords(installed) ?? 'that project is already installed here')
  const here = projectsNow().projects.find(copy => !isLost(copy) && isCopyOf(project.repositoryId, copy))
  if (here && !options.further)
    return { ...refused(missingCopyWords(here) ?? copyHereWords(here, folderName)), code: 'copy_here' }
  const start = await startingPoint(options, here)
  if (!start.ok) return start
  const tooMuch = options.take === 'all' ? await overLimit(project.repositoryId, parent, options.yes) : null
  if (tooMuch) return tooMuch
  const shared = here ? ['--use-shared-store', '--shared-store-path', sharedStore()] : []
  const view = options.take === 'all' ? WHOLE_VIEW : keepingView([])
  if (!view.ok) return view
  const make = async (destination: string) => {
    const notCloned = await cloneByName(project, destination, [...shared, ...view.args], start.args)
    if (notCloned) return notCloned
    return welcome(project, folderName, destination, here !== undefined, options)
  }
  const called = options.insteadOf === undefined ? folderName : basename(options.insteadOf)
  return inNewFolder(parent, called, make, options.insteadOf).finally(view.done)
}

type CloudProject = SharesEntry & { repositoryId: string; name: string }

type Found = { ok: true; project: CloudProject; folderName: string } | Refused

/**
 * The account's project with that address, its random tail left out or not, else the one that people call so, else the
 * one whose address begins so.
 */
async function findProject(name: string): Promise<Found> {
  const credential = currentShareCredential()
  if (credential === '') return refused('sign in first')
  let all: CloudProject[]
  try {
    const { projects = [], received = [] } = await fetchShares(credential)
    all = [...projects, ...received].filter((entry): entry is CloudProject => !!entry.repositoryId && !!entry.name)
  } catch (error) {
    return refused(`could not read your cloud projects: ${(error as Error).message.slice(0, 120)}`)
  }
  const wanted = name.toLowerCase()
  const exact = all.filter(entry => entry.name.toLowerCase() === wanted)
  const tailed = all.filter(entry => folderNameFor(entry.name).toLowerCase() === wanted)
  const called = all.filter(({ displayName }) => displayName?.trim().toLowerCase() === wanted)
  const begun = all.filter(entry => entry.name.toLowerCase().startsWith(`${wanted}-`))
  const matches = [exact, tailed, called, begun].find(({ length }) => length > 0) ?? []
  const [project] = matches
  if (!project) {
    return refused(
      `nothing in your cloud account is named "${name}". \`quarn list\` shows every project you can open, here or not.`,
    )
  }
  if (new Set(matches.map(({ repositoryId }) => repositoryId)).size > 1) {
    const names = matches.map(match => match.name).join(', ')
    return refused(`"${name}" matches ${matches.length} cloud projects (${names}). Use the full name.`)
  }
  return { ok: true, project, folderName: exact.length > 0 ? folderNameFor(project.name, project.displayName) : name }
}

function isCopyOf(repository: string, { repoId, path }: ProjectRecord): boolean {
  return repoId === repository || repoIdOf(path) === repository
}

function copyHereWords({ name, path }: ProjectRecord, folderName: string): string {
  return `that project is already on this computer, as ${name} (${path}); another copy of it in its own folder: \`quarn clone ${shellWord(folderName)} --into <folder> [--branch <b>]\``
}

/** Of a copy whose folder is not there: its drive may only be unplugged, so no other copy takes its place unasked. */
function missingCopyWords({ name, path }: ProjectRecord): string | undefined {
  if (existsSync(path)) return undefined
  return `that project is on this computer as ${name}, but its folder ${path} is not there now; if it is gone for good, \`quarn forget ${shellWord(path)}\` makes way for a new copy`
}

/** The branch or the save that the copy starts on, as the engine is told. */
async function startingPoint(
  { branch, at }: InstallOptions,
  here: ProjectRecord | undefined,
): Promise<{ ok: true; args: string[] } | Refused> {
  if (branch && at) return refused('a copy starts on a branch or at a save, not both')
  if (!at) return { ok: true, args: branch ? ['--branch', branch] : [] }
  const whole = /^[0-9a-f]{64}$/i.test(at.trim()) ? at.trim().toLowerCase() : null
  const save = here ? await saveSignature(here.path, at) : whole
  if (!save) return refused(`no save ${at} to start a copy at: \`quarn log\` lists them`)
  return { ok: true, args: ['--revision', save] }
}

async function overLimit(repository: string, parent: string, yes?: boolean): Promise<Refused | null> {
  const weight = await headWeight(repository)
  const refusal = weight && downloadRefusal(weight.bytes, await freeBytesFor(parent), yes)
  if (!refusal) return null
  return weight.subprojects.length > 0 ? { ...refusal, subprojects: weight.subprojects } : refusal
}

/** Where several copies of one project keep what they share. */
function sharedStore(): string {
  return join(vaultHost().userDataDir(), 'kelm-shared')
}

/** Has the engine clone a project by its cloud name; answers why it did not. */
async function cloneByName(
  { name, repositoryId: repository }: CloudProject,
  destination: string,
  args: string[],
  start: string[],
): Promise<Refused | null> {
  const address = `${keptOrigins().vault}/${name}`
  const parent = dirname(destination)
  if (start.length === 0) return cloneInOneRun({ address, parent, destination, repository }, args)
  // Carried on, it would go to the newest save of main.
  const cloned = await kelmTransfer(parent, ['clone', address, destination, ...start, ...args], {
    scopeTo: repository,
  })
  if (cloned.ok && hasDot(destination)) return null
  await deleteFolder(destination)
  return refused(cutKelm(cloned.out, 0, 240) || 'could not reach the vault')
}

async function welcome(
  project: CloudProject,
  folderName: string,
  destination: string,
  further: boolean,
  { branch, take, insteadOf }: InstallOptions,
): Promise<Installed> {
  forgetRepoId(destination)
  const lost = insteadOf === undefined ? undefined : projectOf(projectsNow(), insteadOf)
  if (lost) await removeProject(lost.path)
  const repository = repoIdAt(destination) ?? project.repositoryId
  const projectName = project.displayName?.trim() || folderName
  const label = basename(dirname(destination))
  const listed = await registerCopy({
    folder: destination,
    repository,
    address: project.name,
    name: lost?.name ?? (further ? `${projectName} (${label})` : projectName),
    more: { ...(further && { copyLabel: label, lastCloudName: projectName }), ...(lost && settingsOf(lost)) },
  })
  if (!listed.ok) return listed
  void ensureRepoId(destination).catch(() => {})
  const asked = further ? { further, branch: branch ?? null } : {}
  if (take === 'all') return { ok: true, path: destination, ...asked }
  const toGet = (await headWeight(repository))?.bytes ?? null
  return { ok: true, path: destination, accessOnly: true, toGet, note: accessWords(listed.name, toGet), ...asked }
}

const settingsOf = ({ autoVersion, idleMs, autoPush }: ProjectRecord): Partial<ProjectRecord> => ({
  ...(autoVersion !== undefined && { autoVersion }),
  ...(idleMs !== undefined && { idleMs }),
  ...(autoPush && { autoPush }),
})
