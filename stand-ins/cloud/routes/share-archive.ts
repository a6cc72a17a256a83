/*
 * Serves the files of a shared link as a zip or tar archive. The plan builds both archives to
 * learn their totals and hands out an address for each; the download builds the archive again and
 * sends it from the wanted byte. Both go through linkedSave, archivedFiles and archiveAs, so the
 * planned total and the sent length come from the same steps.
 */
import type { VaultSave } from '../../store/vault-side.ts'
import { type Archive, type ArchivedFile, archiveFrom } from '../archive/archive.ts'
import { tarOf } from '../archive/tar.ts'
import { zipOf } from '../archive/zip.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'
import { type Linked, linkedSave } from './share-link.ts'

/** All files of a link as one archive, planned first and then downloaded, from anywhere on. */
export const shareArchive: Route[] = [
  open('share', 'GET', '/f/:slug/.vault/zip.json', planArchive),
  open('share', 'GET', '/f/:slug/.vault/archive/:save/:kind', (cloud, ask) =>
    sendArchive(cloud, ask, ask.params.save!, ask.params.kind!),
  ),
  open('share', 'GET', '/f/:slug/.vault/all.tar', (cloud, ask) => sendArchive(cloud, ask, ask.query.get('at'), 'tar')),
]

function planArchive(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, save, saves } = found
  const entries = saves.files(save.id).length
  // With archivePlanning at 2, two requests get a 202 and use it up, and the third gets the plan.
  if (cloud.switches.archivePlanning > 0) {
    cloud.switches.archivePlanning--
    return { status: 202, json: { ok: false, code: 'planning', planning: { entries } } }
  }
  const files = archivedFiles(found)
  const planned = (kind: string) => {
    const archive = archiveAs(kind, files, save)
    if (!archive) return undefined
    // The save's id is part of the address, so a download or its continuation stays with the save
    // that was planned.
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
  // Only an open range such as bytes=400- with an if-range equal to the etag continues a download.
  // Of 1000 bytes that sends 600, as bytes 400-999/1000. Another form, another etag or a start at
  // or past the total begins again at 0 with a 200.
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
    // A read that yields nothing is filled with zeros of the same length, so the archive still
    // matches its content-length.
    const read = (start: number, end: number) => saves.read(file, start, end) ?? Buffer.alloc(end - start)
    const size = saves.length(file)
    return size === undefined ? [] : [{ ...file, size, read }]
  })
}

function archiveAs(kind: string, files: ArchivedFile[], { timestamp }: VaultSave): Archive | undefined {
  if (kind === 'tar') return tarOf(files, timestamp)
  return kind === 'zip' ? zipOf(files, timestamp) : undefined
}
