import { SLASHES_AROUND } from '../../src/base/text-ends.ts'
import type { VaultFile, VaultRepository, VaultSave } from '../store/vault-types.ts'
import { type Archive, type ArchivedFile, archiveFrom, tarOf, zipOf } from './archives.ts'
import type { Cloud } from './cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse } from './http/answer.ts'
import { bearer, open, type Route } from './http/routes.ts'
import { type Project, projectAt } from './projects.ts'
import { enterProject, projectRefusal } from './tokens.ts'

/** What a share link shows: the newest save of main, or the one asked for. */
export const shareLinks: Route[] = [
  open('share', 'GET', '/f/:slug/.vault/index.json', readIndex),
  open('share', 'GET', '/f/:slug/.vault/history.json', readHistory),
  // All files as one archive, planned first and then downloaded, from anywhere on.
  open('share', 'GET', '/f/:slug/.vault/zip.json', planArchive),
  open('share', 'GET', '/f/:slug/.vault/archive/:save/:kind', (cloud, ask) =>
    sendArchive(cloud, ask, ask.params.save!, ask.params.kind!),
  ),
  open('share', 'GET', '/f/:slug/.vault/all.tar', (cloud, ask) => sendArchive(cloud, ask, ask.query.get('at'), 'tar')),
]

const HISTORY_LENGTH = 200

function readIndex(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, saves } = found
  const save = servedSave(cloud, found, ask.query.has('at'))
  const prefix = (ask.query.get('prefix') ?? '').replace(SLASHES_AROUND, '')
  const about = { revision: save.id, version: save.number, slug: project.address, name: project.displayName }
  if (count(ask.query.get('depth'), 0, 0, 1) === 1) {
    const { folders = [], files = [] } = saves.folder(save.id, prefix) ?? {}
    return ok({ files: files.map(listed), folders: folders.map(listed), bytes: sum([...files, ...folders]), ...about })
  }
  const files = saves.files(save.id).filter(file => prefix === '' || file.path.startsWith(`${prefix}/`))
  if (files.length > cloud.switches.listingMost) {
    return refuse(413, 'too_big', 'this project is too big to list in one answer: read it a folder at a time')
  }
  return ok({ files: files.map(listed), bytes: sum(files), ...about })
}

function readHistory(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (!found.ok) return found.answer
  const rows = found.saves.history({ save: found.save.id }, HISTORY_LENGTH)
  return ok({ revisions: rows.map(({ number, id }) => ({ number, revision: id })) })
}

/** The edge may still serve the save before the newest one. */
function servedSave(cloud: Cloud, { save, saves }: Linked, named: boolean): VaultSave {
  const before = save.parents[0]
  if (named || before === undefined || cloud.switches.listingLag === 0) return save
  cloud.switches.listingLag--
  return saves.save(before) ?? save
}

function listed({ path, size }: { path: string; size: number }): { path: string; size: number } {
  return { path, size }
}

function sum(entries: Pick<VaultFile, 'size'>[]): number {
  return entries.reduce((total, entry) => total + entry.size, 0)
}

export type Linked = { ok: true; project: Project; saves: VaultRepository; save: VaultSave }

/** The save that a link names. A public link opens to everybody, a private one to a token of its project. */
export function linkedSave(cloud: Cloud, ask: Ask, at: string | null): Linked | { ok: false; answer: Answer } {
  const address = ask.params.slug!
  const project = projectAt(cloud.state, address)
  if (!project || project.deletedAt !== null || project.linkWaits) return { ok: false, answer: noLink() }
  if (project.publicLink && project.takenDown !== null) {
    return { ok: false, answer: refuse(403, 'taken_down', project.takenDown) }
  }
  if (!project.publicLink) {
    const entry = enterProject(cloud, { token: bearer(ask), repository: project.id, purpose: 'read' })
    const closed = refuse(401, 'private', 'this link is private: sign in with an account that may open it')
    const isStranger = !entry.ok && (entry.why.kind === 'no_access' || entry.why.kind === 'unauthenticated')
    if (!entry.ok) return { ok: false, answer: isStranger ? closed : projectRefusal(entry.why) }
  }
  const saves = cloud.vault.repository(project.id)
  const save = saves?.save(at ?? saves.branch('main')?.latest ?? '')
  return saves && save ? { ok: true, project, saves, save } : { ok: false, answer: noLink() }
}

function noLink(): Answer {
  return refuse(404, 'not_found', 'no such link, or its project has no save')
}

function planArchive(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, save, saves } = found
  const entries = saves.files(save.id).length
  if (cloud.switches.archivePlanning > 0) {
    cloud.switches.archivePlanning--
    return { status: 202, json: { ok: false, code: 'planning', planning: { entries } } }
  }
  const files = archivedFiles(found)
  const planned = (kind: string) => {
    const archive = archiveAs(kind, files, save)
    if (!archive) return undefined
    const url = `${cloud.origin}/f/${project.address}/.vault/archive/${save.id}/${kind}`
    return { url, total: archive.total, name: `${project.displayName}.${kind}` }
  }
  return ok({ ...planned('zip'), tar: planned('tar'), save: save.id, entries })
}

function sendArchive(cloud: Cloud, ask: Ask, save: string | null, kind: string): Answer {
  const found = linkedSave(cloud, ask, save)
  if (!found.ok) return found.answer
  const archive = archiveAs(kind, archivedFiles(found), found.save)
  if (!archive) return refuse(404, 'not_found', `there is no ${kind} of this save`)
  const etag = `"${found.save.id.slice(0, 16)}-${kind}"`
  const asked = /^bytes=(\d+)-$/.exec(ask.headers.range ?? '')
  const wanted = asked && ask.headers['if-range'] === etag ? Number(asked[1]) : 0
  const from = wanted < archive.total ? wanted : 0
  const type = kind === 'zip' ? 'application/zip' : 'application/x-tar'
  const headers = {
    etag,
    'content-type': type,
    'accept-ranges': 'bytes',
    'content-length': String(archive.total - from),
  }
  const bytes = archiveFrom(archive, from)
  if (from === 0) return { status: 200, headers, bytes }
  const range = `bytes ${from}-${archive.total - 1}/${archive.total}`
  return { status: 206, headers: { ...headers, 'content-range': range }, bytes }
}

/** The files of a save, without those whose content was erased. */
function archivedFiles({ saves, save }: Linked): ArchivedFile[] {
  return saves.files(save.id).flatMap(file => {
    const read = (start: number, end: number) => saves.read(file, start, end) ?? Buffer.alloc(end - start)
    const size = saves.length(file)
    return size === undefined ? [] : [{ ...file, size, read }]
  })
}

function archiveAs(kind: string, files: ArchivedFile[], { timestamp }: VaultSave): Archive | undefined {
  if (kind === 'tar') return tarOf(files, timestamp)
  return kind === 'zip' ? zipOf(files, timestamp) : undefined
}
