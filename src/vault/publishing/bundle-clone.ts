import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { plainLine } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { realPlace } from '../../install/path-key.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { DEFAULT_BRANCH_NAME } from '../cloud/share-links.ts'
import { kelm } from '../engine/kelm.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { DOT, repoIdAt, vaultDir } from '../engine/vault-paths.ts'
import { holdingFolder, inNewFolder, leftoverCleared, makeIn, TAKEN } from '../folders/folder-for-copy.ts'
import { deleteFolder, moveOut } from '../folders/whole-folders.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { managedRoot } from '../projects/new-project-folder.ts'
import { freeNameIn } from '../projects/project-names.ts'
import type { PublishIntent } from '../projects/project-record.ts'
import {
  loadProjects,
  type ProjectRecord,
  type ProjectsSaved,
  projectOf,
  projectsNow,
  saveProjects,
} from '../projects/projects-file.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { type BundleManifest, openBundle, readEntries } from '../rules/bundle-file.ts'
import { runtime } from '../turns/runtime.ts'
import { cleanIntent } from './team-and-region.ts'

const FILES_MS = 1_800_000
const SHOWN = 240
/** Where a bundle is unpacked, in the new folder. */
const DESK = '.velloran-bundle'
const CONFIG = 'config.toml'
/** Of a bundle's dot folder only its history is taken: anything else is for the copy it was made in, or of somebody's making. */
const HISTORY = /^(?:id|store\.db)$/

type BundleCloned = { ok: true; path: string; name: string; id: string; branches: number; saves: number } | Refused

type CloneWish = { name?: string; into?: string; intent?: PublishIntent }

/** Makes a new local project, with an id of its own, from a bundle; a failure leaves no folder behind. */
export async function bundleClone(path: string, { name: given, into, intent }: CloneWish = {}): Promise<BundleCloned> {
  const bundle = resolve(path)
  const opened = await nameIn(bundle)
  if (!opened.ok) return opened
  const name = given?.trim() || freeNameIn(projectsNow(), opened.name, into)
  const make = (folder: string) => makeProject(folder, name, bundle, intent)
  if (into === undefined) return inNewFolder(managedRoot(), name, make)
  const folder = realPlace(into)
  const notEmpty = refused(`${folder} is not empty: clone into a new folder`)
  const made = await holdingFolder(folder, async () => {
    const isProject = projectOf(projectsNow(), folder) !== undefined
    const holdsFiles = existsSync(folder) && readdirSync(folder).length > 0
    if (holdsFiles && (isProject || !leftoverCleared(folder))) return notEmpty
    if (isProject) return refused('that folder is already a project here')
    return makeIn(folder, make)
  }).catch(failed)
  return made === TAKEN ? notEmpty : made
}

async function nameIn(bundle: string): Promise<{ ok: true; name: string } | Refused> {
  try {
    const { manifest, reader } = await openBundle(bundle)
    await reader.close()
    return { ok: true, name: ownName(manifest) }
  } catch (error) {
    return failed(error)
  }
}

async function makeProject(
  folder: string,
  name: string,
  bundle: string,
  intent: PublishIntent | undefined,
): Promise<BundleCloned> {
  const memory = join(vaultDir(), 'bundles', `${randomBytes(8).toString('hex')}-memory.json`)
  const made = await cloneInto(folder, name, bundle, memory, intent).catch(failed)
  if (!made.ok) {
    await deleteFolder(folder)
    await rm(memory, { force: true })
    forgetRepoId(folder)
  }
  return made
}

/** The bundle's own name for its project: a text of somebody else's, which may not hide its folder or be the engine's. */
function ownName({ project }: BundleManifest): string {
  return plainLine(project?.name).replace(/^[. ]+/, '') || 'project'
}

async function cloneInto(
  folder: string,
  name: string,
  bundle: string,
  memory: string,
  intent: PublishIntent | undefined,
): Promise<BundleCloned> {
  const unpacked = await unpack(bundle, folder, memory)
  if (!unpacked.ok) return unpacked
  const { manifest } = unpacked
  const id = randomBytes(16).toString('hex')
  const rekeyed = await kelm(folder, ['repository', 'rekey', id], { offline: true })
  forgetRepoId(folder)
  if (!rekeyed.ok || repoIdAt(folder) !== id) {
    return refused(`the copy could not be given an id of its own: ${shown(rekeyed.out)}`)
  }
  const notOurs = await writeConfiguration(folder)
  if (notOurs) return refused(`the copy could not be given a vault of its own: ${notOurs}`)
  const branches = Array.isArray(manifest.branches) ? manifest.branches : []
  const revision = (branches.find(branch => branch?.name === DEFAULT_BRANCH_NAME) ?? branches[0])?.revision
  if (!isHash(revision)) return refused("the bundle names a head that is not a save's id")
  const written = await kelm(folder, ['sync', String(revision), '--reset'], { offline: true, timeoutMs: FILES_MS })
  if (!written.ok) return refused(`the files could not be written from the bundle: ${shown(written.out)}`)

  const home = cleanIntent(intent)
  const saved = register({
    path: folder,
    name,
    autoVersion: false,
    addedAt: Date.now(),
    repoId: id,
    ...(home ? { home } : {}),
    fromBundle: { project: ownName(manifest), memory },
  })
  if (!saved.ok) return saved
  return { ok: true, path: folder, name, id, branches: branches.length, saves: manifest.saves }
}

/** The engine writes the configuration anew; answers what it said when it could not. */
async function writeConfiguration(folder: string): Promise<string | undefined> {
  const desk = join(folder, DESK)
  await mkdir(desk, { recursive: true })
  const address = `${keptOrigins().vault}/${slugFor(folder)}`
  const made = await kelm(desk, ['repository', 'create', address], { offline: true })
  if (made.ok) await moveOut(join(desk, DOT, CONFIG), join(folder, DOT, CONFIG))
  await deleteFolder(desk)
  return made.ok ? undefined : shown(made.out)
}

/** Puts the engine's store in its place in the new folder, and the tags and threads that came along beside the projects. */
async function unpack(
  bundle: string,
  folder: string,
  memory: string,
): Promise<{ ok: true; manifest: BundleManifest } | Refused> {
  const desk = join(folder, DESK)
  const { manifest, bad } = await readEntries(bundle, desk)
  if (bad.length > 0) {
    const what = bad.length === 1 ? '1 entry does' : `${bad.length} entries do`
    return refused(`the bundle is damaged (${what} not match its manifest): \`quarn bundle verify\` names them`)
  }
  try {
    for (const name of readdirSync(join(desk, DOT)))
      if (!HISTORY.test(name)) await rm(join(desk, DOT, name), { recursive: true })
    await moveOut(join(desk, DOT), join(folder, DOT))
  } catch (error) {
    return refused(`the copy could not be put in place: ${(error as Error).message}`)
  }
  if (existsSync(join(desk, 'memory.json'))) {
    await mkdir(dirname(memory), { recursive: true })
    await moveOut(join(desk, 'memory.json'), memory)
  }
  await deleteFolder(desk)
  return { ok: true, manifest }
}

function register(record: ProjectRecord): ProjectsSaved {
  const file = loadProjects()
  file.projects.push(record)
  const saved = saveProjects(file)
  if (saved.ok) runtime.set(record.path, { status: 'ready', lastVersionAt: Date.now() })
  return saved
}

function shown(out: string): string {
  return scrubKelm(out).slice(0, SHOWN)
}

function failed(error: unknown): Refused {
  return refused((error as Error).message)
}
