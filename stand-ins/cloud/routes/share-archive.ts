import { Readable } from 'node:stream'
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
  open('share', 'GET', '/f/:slug/.vault/archive/:save/:kind', sendArchive),
]

function planArchive(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, save, saves } = found
  const entries = saves.files(save.id).length
  if (cloud.switches.archivePlanning > 0) {
    cloud.switches.archivePlanning--
    return { status: 202, json: { ok: false, code: 'planning', planning: { entries } } }
  }
  const planned = (kind: string) => {
    const archive = archiveOfSave(found, kind)
    if (!archive) return undefined
    const url = `${cloud.origin}/f/${project.address}/.vault/archive/${save.id}/${kind}`
    return { url, total: archive.total, name: `${project.displayName}.${kind}` }
  }
  return ok({ ...planned('zip'), tar: planned('tar'), save: save.id, entries })
}

function sendArchive(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.params.save!)
  if (!found.ok) return found.answer
  const { kind = '' } = ask.params
  const archive = archiveOfSave(found, kind)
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
  const bytes = Readable.from(archiveFrom(archive, from), { objectMode: false })
  if (from === 0) return { status: 200, headers, bytes }
  const range = `bytes ${from}-${archive.total - 1}/${archive.total}`
  return { status: 206, headers: { ...headers, 'content-range': range }, bytes }
}

function archiveOfSave({ saves, save }: Linked, kind: string): Archive | undefined {
  const files = saves.files(save.id).flatMap((file): ArchivedFile[] => {
    // A file whose content was erased is left out.
    if (saves.read(file, 0, 0) === undefined) return []
    return [
      {
        path: file.path,
        size: file.size,
        read: (start, end) => saves.read(file, start, end) ?? Buffer.alloc(end - start),
      },
    ]
  })
  if (kind === 'tar') return tarOf(files, save.timestamp)
  return kind === 'zip' ? zipOf(files, save.timestamp) : undefined
}
