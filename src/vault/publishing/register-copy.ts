import { basename } from 'node:path'
import { shareLink } from '../cloud/share-links.ts'
import { textAtRevision } from '../copy/files/file-at.ts'
import { fetchAllBranches, keepBranches } from '../history/branches.ts'
import { fileSizeAt } from '../history/files-at-saves/file-in-save.ts'
import { readPositionNow, refreshVersionCount } from '../history/position.ts'
import { recordAddress } from '../projects/cloud-address.ts'
import { MANIFEST_FILE, manifestName, manifestNameIn } from '../projects/manifest.ts'
import { freeNameIn, uniqueNameIn } from '../projects/project-names.ts'
import { loadProjects, type ProjectRecord, saveProjects } from '../projects/projects-file.ts'
import { unlessSilent } from '../projects/wait-for-cloud.ts'
import { serviceRescan } from '../service-calls/ask-service.ts'
import { runtime } from '../turns/runtime.ts'
import { startWatcher } from '../watching/folder-watch.ts'

/** No name makes the file larger; a copy without files is to bring none down. */
const MANIFEST_MOST = 64 * 1024

type ReceivedCopy = {
  folder: string
  repository: string
  /** The project's cloud address, when it is known. */
  address: string | null
  /** The record's name, else the project's own; another one when a project here has it. */
  name?: string
  more?: Partial<ProjectRecord>
}

/** Makes a copy that came from the vault a project here; answers its name. The copy stays when it cannot be listed. */
export async function registerCopy({
  folder,
  repository,
  address,
  name,
  more,
}: ReceivedCopy): Promise<{ ok: true; name: string } | { ok: false; error: string }> {
  const own = name ?? (await ownName(folder))
  const now = Date.now()
  const file = loadProjects()
  const record: ProjectRecord = {
    path: folder,
    name: name === undefined ? uniqueNameIn(file, own) : freeNameIn(file, name),
    autoVersion: false,
    addedAt: now,
    vaultAt: now,
    ...(address ? { hostedUrl: shareLink(address), hostedAt: now } : {}),
    slugFromLink: true,
    repoId: repository,
    ...more,
  }
  file.projects.push(record)
  const saved = address ? recordAddress(file, repository, address) : saveProjects(file)
  if (!saved.ok) return { ok: false, error: `the copy is at ${folder}, but not among your projects: ${saved.error}` }
  runtime.set(folder, { status: 'ready', lastVersionAt: now })
  startWatcher({ path: folder, autoVersion: record.autoVersion === true, idleMs: record.idleMs })
  // It would hear of the project within half a minute only.
  await serviceRescan().catch(() => {})
  const branches = fetchAllBranches(folder, repository)
  void branches.then(list => keepBranches(folder, list)).catch(() => {})
  void refreshVersionCount(folder).catch(() => {})
  return { ok: true, name: record.name }
}

/** The name that the project gives itself. */
async function ownName(folder: string): Promise<string> {
  return manifestName(folder) ?? (await savedName(folder)) ?? basename(folder)
}

/** The same for a copy that came without its files: its save has the name. */
async function savedName(folder: string): Promise<string | undefined> {
  const save = (await readPositionNow(folder))?.revision
  if (!save) return undefined
  const found = await fileSizeAt(folder, MANIFEST_FILE, save)
  if (!found.ok || found.size > MANIFEST_MOST) return undefined
  // No silent cloud is waited for: until the copy is listed, it goes when this program is stopped.
  return manifestNameIn((await unlessSilent(folder, textAtRevision(folder, MANIFEST_FILE, save))) ?? '')
}
