/*
 * Answers everything below a share link: the page for browsers, its single files, the JSON
 * listings and the archives. Each handler first calls `linkedSave`, which settles whether the link
 * opens and which save it means, and passes on its refusal if not. Pages turn that refusal into
 * HTML through `nothing`, while the other routes return it as it is. Archives are planned by
 * `planArchive` and sent by `sendArchive`; both build them from the same save with the same
 * functions, so that the planned total fits the download. Two counters in the cloud's switches,
 * `listingLag` and `archivePlanning`, are used up by requests.
 */
import { formatBytes } from '../../src/base/sizes.ts'
import { SLASHES_AROUND } from '../../src/base/texts.ts'
import { localTime } from '../../src/base/times.ts'
import { PieceDamaged } from '../store/pieces.ts'
import { type Archive, type ArchivedFile, archiveFrom, tarOf, zipOf } from './archives.ts'
import type { Cloud } from './cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse } from './http/answer.ts'
import { escaped, page } from './http/page.ts'
import { bearer, open, type Route } from './http/routes.ts'
import { type Project, projectAt } from './projects.ts'
import { enterProject, projectRefusal } from './scoped-tokens.ts'
import { fileAnswer, mediaType, savedFile } from './served-files.ts'
import type { VaultFile, VaultRepository, VaultSave } from './vault-types.ts'

/** What a share link shows: the newest save of main, or the one asked for. */
export const shareLinks: Route[] = [
  // What a browser shows of it.
  ...['/s/:slug', '/s/:slug/', '/f/:slug', '/f/:slug/'].map(path => open('share', 'GET', path, showLink)),
  open('share', 'GET', '/s/:slug/*', showFile),
  open('share', 'GET', '/f/:slug/.vault/index.json', readIndex),
  open('share', 'GET', '/f/:slug/.vault/history.json', readHistory),
  // All files as one archive, planned first and then downloaded, from anywhere on.
  open('share', 'GET', '/f/:slug/.vault/zip.json', planArchive),
  open('share', 'GET', '/f/:slug/.vault/archive/:save/:kind', (cloud, ask) =>
    sendArchive(cloud, ask, ask.params.save!, ask.params.kind!),
  ),
  open('share', 'GET', '/f/:slug/.vault/all.tar', (cloud, ask) => sendArchive(cloud, ask, ask.query.get('at'), 'tar')),
]

type Linked = { ok: true; project: Project; saves: VaultRepository; save: VaultSave }

/** The save that a link names. A public link opens to everybody, a private one to a token of its project. */
function linkedSave(cloud: Cloud, ask: Ask, at: string | null): Linked | { ok: false; answer: Answer } {
  const address = ask.params.slug!
  const project = projectAt(cloud.state, address)
  if (!project || project.deletedAt !== null || project.linkWaits) return { ok: false, answer: noLink() }
  // Only a public link tells at once that it was taken down. For a private one `enterProject`
  // decides, which looks at the token and its access first, so a stranger does not learn the
  // reason.
  if (project.publicLink && project.takenDown !== null) {
    return { ok: false, answer: refuse(403, 'taken_down', project.takenDown) }
  }
  if (!project.publicLink) {
    const entry = enterProject(cloud, { token: bearer(ask), repository: project.id, purpose: 'read' })
    const closed = refuse(401, 'private', 'this link is private: sign in with an account that may open it')
    // Having no token that counts and having one for something else look the same from outside:
    // both are asked to sign in. Other reasons, such as a stale token, keep their own answer.
    const isStranger = !entry.ok && (entry.why.kind === 'no_access' || entry.why.kind === 'unauthenticated')
    if (!entry.ok) return { ok: false, answer: isStranger ? closed : projectRefusal(entry.why) }
  }
  const saves = cloud.vault.repository(project.id)
  // A save named by `at` that does not exist ends in `noLink`; it is not replaced by the newest
  // one.
  const save = saves?.save(at ?? saves.branch('main')?.latest ?? '')
  return saves && save ? { ok: true, project, saves, save } : { ok: false, answer: noLink() }
}

function noLink(): Answer {
  return refuse(404, 'not_found', 'no such link, or its project has no save')
}

const FILES_SHOWN = 1000
/** Velloran's own notes travel with the files, and are nobody's. */
const OURS = /^\.(velloran|quarn)/

function showLink(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (found.ok) return page(200, found.project.displayName, projectPart(cloud, found))
  // With a 401 the page also explains how to get a copy with an account.
  return nothing(found.answer, found.answer.status === 401 ? wayToCopy(cloud, ask.params.slug!) : '')
}

function showFile(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (!found.ok) return nothing(found.answer)
  const file = savedFile(found.saves, found.save.id, ask.params.rest!)
  if (file) return fileAnswer(file, ask.headers.range)
  return page(404, 'This file is not there', '<p>The newest save of the project has no such file.</p>')
}

/**
 * Expects a refusal, whose JSON carries a message. The message becomes a sentence: "no such
 * project" turns into "No such project.", and a full stop that is already there is not doubled.
 */
function nothing({ status, json }: Answer, way = ''): Answer {
  const { message } = json as { message: string }
  const sentence = `${message.charAt(0).toUpperCase()}${message.slice(1).replace(/\.?$/, '.')}`
  return page(status, 'This link shows nothing', `<p>${escaped(sentence)}</p>${way}`)
}

function projectPart(cloud: Cloud, { project, saves, save }: Linked): string {
  // These are hidden on the page only: `readIndex` lists them and the archives contain them.
  const files = saves.files(save.id).filter(({ path }) => !OURS.test(path))
  // The limit counts pictures and other files together, before they are parted into tiles and
  // rows. Of 1200 files, 1000 are shown and the page ends with "and 200 more".
  const shown = files.slice(0, FILES_SHOWN)
  const isPicture = ({ path }: VaultFile) => mediaType(path)?.startsWith('image/') === true
  // Each part of the path is encoded by itself, so the slashes between them stay: `a b/c#.png`
  // becomes `a%20b/c%23.png`.
  const addressOf = (path: string) => `/s/${project.address}/${path.split('/').map(encodeURIComponent).join('/')}`
  const entry = ({ path, size }: VaultFile, tile: string) => {
    const address = escaped(addressOf(path))
    return `<li><a href="${address}">${tile}${escaped(path)}</a>
<small>${formatBytes(size)} <a href="${address}" download aria-label="Download ${escaped(path)}">Download</a></small></li>`
  }
  const tiles = shown.filter(isPicture).map(file => {
    return entry(file, `<img src="${escaped(addressOf(file.path))}" alt="" loading="lazy">`)
  })
  const rows = shown.filter(file => !isPicture(file)).map(file => entry(file, ''))
  // The address names the save, so the archive belongs to the list on the page even if a newer
  // save has arrived since.
  const archive = `/f/${project.address}/.vault/archive/${save.id}/zip`
  return `${STYLE}
<p>${files.length} ${files.length === 1 ? 'file' : 'files'}, as of ${localTime(save.timestamp)}, save ${save.number}.
<a href="${archive}" download="${escaped(project.displayName)}.zip">Download all</a></p>
<ul class="tiles">${tiles.join('\n')}</ul>
<ul>${rows.join('\n')}</ul>
${files.length > shown.length ? `<p>and ${files.length - shown.length} more</p>` : ''}
<p><small>This address works on this computer only.</small></p>
<details><summary>In a terminal</summary>${wayToCopy(cloud, project.address)}</details>`
}

const STYLE = `<style>
ul { list-style: none; padding: 0 }
li { display: flex; justify-content: space-between; gap: 1em; padding: .5em 0; border-top: 1px solid #8885 }
li > a { overflow-wrap: anywhere }
small { white-space: nowrap }
.tiles { display: grid; grid-template-columns: repeat(auto-fill, minmax(13em, 1fr)); gap: 1.5em 1em }
.tiles li { display: block; padding: 0; border: 0 }
.tiles small { display: block }
img { display: block; width: 100%; aspect-ratio: 4 / 3; object-fit: contain; background: #8882; margin-bottom: .4em }
</style>`

/** Nobody signs in here with a browser, and with a link alone the tool knows neither this cloud nor the person. */
function wayToCopy(cloud: Cloud, address: string): string {
  return `<p>With an account of this cloud, this takes a copy that stays up to date:</p>
<pre>${escaped(`bin/quarn clone ${cloud.origin}/s/${address} --all`)}</pre>
<p>Without one, ask whoever sent you the link to invite you. On their computer this prints every line that you need:</p>
<pre>${escaped(`node bin/cloud invite ${address} <your e-mail address>`)}</pre>`
}

const HISTORY_LENGTH = 200
/** How many files one answer lists. */
const FILES_LISTED = 50_000

function readIndex(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, saves } = found
  // A caller who named a save gets exactly that one; only without `at` may an older one be served.
  const save = servedSave(cloud, found, ask.query.has('at'))
  const prefix = (ask.query.get('prefix') ?? '').replace(SLASHES_AROUND, '')
  const about = { revision: save.id, version: save.number, slug: project.address, name: project.displayName }
  // With a depth of 1 one folder is listed, with its direct files and folders, and a folder that
  // is not there gives empty lists. This way is not subject to the limit below, which sends
  // callers here.
  if (count(ask.query.get('depth'), 0, 0, 1) === 1) {
    const { folders = [], files = [] } = saves.folder(save.id, prefix) ?? {}
    return ok({ files: files.map(listed), folders: folders.map(listed), bytes: sum([...files, ...folders]), ...about })
  }
  // The slash keeps neighbours out: the prefix `src` takes `src/a.ts` but not `src2/a.ts`.
  const files = saves.files(save.id).filter(file => prefix === '' || file.path.startsWith(`${prefix}/`))
  // Too many files are refused, not cut short, so a caller never takes a part for the whole. The
  // count is made after the prefix, so a smaller folder may still pass.
  if (files.length > (cloud.switches.listingMost ?? FILES_LISTED)) {
    return refuse(413, 'too_big', 'this project is too big to list in one answer: read it a folder at a time')
  }
  return ok({ files: files.map(listed), bytes: sum(files), ...about })
}

function readHistory(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (!found.ok) return found.answer
  const rows = found.saves.history({ save: found.save.id }, HISTORY_LENGTH)
  // `revision` is the save's id, as in `readIndex`, and can be given back as `at`.
  return ok({ revisions: rows.map(({ number, id }) => ({ number, revision: id })) })
}

/** The edge may still serve the save before the newest one. */
function servedSave(cloud: Cloud, { save, saves }: Linked, named: boolean): VaultSave {
  // The first save has no parent and is served itself, without using up the counter. With
  // `listingLag` at 2, the next two listings that name no save show the parent, and the third
  // shows the newest.
  const before = save.parents[0]
  if (named || before === undefined || cloud.switches.listingLag === 0) return save
  cloud.switches.listingLag--
  return saves.save(before) ?? save
}

function listed({ path, size }: { path: string; size: number }): { path: string; size: number } {
  // Passes on these two fields only, so nothing else that an entry holds gets into the answer.
  return { path, size }
}

function sum(entries: Pick<VaultFile, 'size'>[]): number {
  return entries.reduce((total, entry) => total + entry.size, 0)
}

function planArchive(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, ask.query.get('at'))
  if (!found.ok) return found.answer
  const { project, save, saves } = found
  const entries = saves.files(save.id).length
  // Each request uses up one: with 2, two answers say 202 and the third brings the plan. A link
  // that does not open is refused before this and uses up none.
  if (cloud.switches.archivePlanning > 0) {
    cloud.switches.archivePlanning--
    return { status: 202, json: { ok: false, code: 'planning', planning: { entries } } }
  }
  const files = archivedFiles(found)
  const planned = (kind: string) => {
    const archive = archiveAs(kind, files, save)
    if (!archive) return undefined
    // The id of the save is fixed in the address, so a push between planning and downloading does
    // not change what is sent.
    const url = `${cloud.origin}/f/${project.address}/.vault/archive/${save.id}/${kind}`
    return { url, total: archive.total, name: `${project.displayName}.${kind}` }
  }
  // The zip's address, total and name stand at the top level of the answer, those of the tar under
  // `tar`.
  return ok({ ...planned('zip'), tar: planned('tar'), save: save.id, entries })
}

function sendArchive(cloud: Cloud, ask: Ask, save: string | null, kind: string): Answer {
  const found = linkedSave(cloud, ask, save)
  if (!found.ok) return found.answer
  const archive = archiveAs(kind, archivedFiles(found), found.save)
  if (!archive) return refuse(404, 'not_found', `there is no ${kind} of this save`)
  // The tag depends on the save and the kind alone, so a later request for the same archive gets
  // the same tag and can resume.
  const etag = `"${found.save.id.slice(0, 16)}-${kind}"`
  const asked = /^bytes=(\d+)-$/.exec(ask.headers.range ?? '')
  // Resuming needs the matching tag in `if-range`; otherwise the archive starts over, so that
  // parts of two archives are never joined. With a total of 5000, `bytes=2000-` and the right tag
  // give 206, a length of 3000 and the range 2000-4999/5000.
  const wanted = asked && ask.headers['if-range'] === etag ? Number(asked[1]) : 0
  // A start at or beyond the end also begins again from 0, with 200 and not 416.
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

/** The files of a save, without those whose content was erased. Without lost ones it would pass for whole. */
function archivedFiles({ saves, save }: Linked): ArchivedFile[] {
  return saves.files(save.id).flatMap(file => {
    // Tells lost content from erased content, as both come back undefined. A lost file stops the
    // archive with an error, an erased one passes through as undefined.
    const whole = <T>(found: T): T => {
      if (found === undefined && saves.isLost(file)) throw new PieceDamaged(file.hash)
      return found
    }
    // If content is erased after its size was taken, zeros of the same length fill its place,
    // because the total and the positions in the archive are already fixed.
    const read = (start: number, end: number) => whole(saves.read(file, start, end)) ?? Buffer.alloc(end - start)
    const size = whole(saves.length(file))
    // Content erased before that has no size, and its file is left out.
    return size === undefined ? [] : [{ ...file, size, read }]
  })
}

/**
 * Any other kind gives undefined, which `sendArchive` answers with 404; the kind comes straight
 * from the address.
 */
function archiveAs(kind: string, files: ArchivedFile[], { timestamp }: VaultSave): Archive | undefined {
  if (kind === 'tar') return tarOf(files, timestamp)
  return kind === 'zip' ? zipOf(files, timestamp) : undefined
}
