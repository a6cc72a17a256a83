import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isHash } from '../../../base/ids.ts'
import { fieldsOf, words } from '../../../base/json-of.ts'
import type { Refused } from '../../../base/refused.ts'
import { fetchFromCloud } from '../../cloud/ask-cloud.ts'
import { signedHeaders } from '../../cloud/client-identity.ts'
import { currentShareCredential } from '../../cloud/credential.ts'
import { keptOrigins } from '../../cloud/origins.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { DOT, hasDot } from '../../engine/vault-paths.ts'
import { copyOfPath } from '../../projects/project-of-path.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { type Position, readPosition, UNREAD_POSITION } from '../position.ts'
import { saveAt } from '../save-named.ts'
import { type RouteReader, treeLevel, treePage } from './files-in-cloud.ts'

const SIGN_TIMEOUT_MS = 15_000
const USUAL_LIFE_MS = 240_000
const SAVE_ID = /^[0-9a-f]{64}$/i

/** A media file at a save above this size is streamed from the vault rather than fetched. */
export const STREAM_AT_BYTES = 64 * 1024 ** 2
const STREAMED_MEDIA = /\.(?:mp4|m4v|mov|mkv|webm|avi|wmv|mpg|mpeg|ts|m2ts|mxf|mp3|m4a|aac|wav|flac|ogg|opus)$/i

type StreamKey = { ok: true; key: string } | Refused

/** The short-lived address of a file; `refused` when the site gives none to this person, now or later. */
export type SignedUrl = { ok: true; url: string; expires: number } | (Refused & { refused?: true })

/** A file of a published save, as its streams and its signed address name it. */
type SavedFile = { ok: true; repository: string; save: string; path: string }

/** Whether a file at a save is streamed from the vault in place of being fetched whole. */
export async function fileAtStreams(root: string, given: string, save: string): Promise<boolean> {
  const path = pathInProject(given)
  if (!STREAMED_MEDIA.test(path) || !SAVE_ID.test(save)) return false
  const repository = publishedId(root)
  if (!repository || isSame((await readPosition(root))?.revision, save)) return false
  const level = await treePage(readerOf(repository), save.toLowerCase(), path.split('/').slice(0, -1).join('/'), 0)
  const node = level?.nodes.find(node => isSame(node.path, path))
  return node !== undefined && node.size > STREAM_AT_BYTES
}

/** Names a file of a published save, of the current one unless told, for the media streams. */
export async function streamKey(root: string, path: string, save?: string): Promise<StreamKey> {
  const file = await savedFile(root, path, save)
  return file.ok ? { ok: true, key: `${file.repository}:${file.save}:${file.path}` } : file
}

async function savedFile(root: string, given: string, save?: string): Promise<SavedFile | Refused> {
  if (!hasDot(root)) return { ok: false, error: 'that folder is not a project copy' }
  const path = pathInProject(given)
  if (path === '' || strays(path)) return { ok: false, error: 'name a file inside the project' }
  const repository = publishedId(root)
  if (!repository) return { ok: false, error: 'this copy is not in the cloud: its files are all on this computer' }
  const id = save && SAVE_ID.test(save) ? save : (await readPosition(root))?.revision
  if (!id) return { ok: false, error: UNREAD_POSITION }
  return { ok: true, repository, save: id.toLowerCase(), path }
}

/** The short-lived address from which a file of a published save is read. */
export async function signedFileUrl(root: string, path: string, save?: string): Promise<SignedUrl> {
  const file = await savedFile(root, path, save)
  if (!file.ok) return file
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, error: 'sign in to stream a file that is in the cloud' }
  const position = await readPosition(root)
  if (!position?.revisionNumber) return { ok: false, error: UNREAD_POSITION }
  const number = await saveNumber(root, file.save, position)
  if (!number) return { ok: false, error: "could not read that save's number on this line" }
  const query = new URLSearchParams({ path: file.path, rev: String(number) })
  const branch = position.branchId ?? position.branchName
  if (branch) query.set('branch', branch)
  const site = keptOrigins().auth
  try {
    const answer = await fetchFromCloud(`${site}/api/p/${file.repository}/file?${query}`, {
      headers: signedHeaders(credential),
      redirect: 'manual',
      signal: AbortSignal.timeout(SIGN_TIMEOUT_MS),
    })
    const location = answer.headers.get('location')
    if (answer.status >= 300 && answer.status < 400 && location) {
      await answer.body?.cancel()
      return signedFor(new URL(location, site), file.save)
    }
    const error = words(fieldsOf(await answer.text()).error) ?? `the site answered ${answer.status}`
    return { ok: false, error, ...([401, 403, 404, 410].includes(answer.status) ? { refused: true } : {}) }
  } catch (error) {
    return { ok: false, error: `the site could not be reached: ${(error as Error).message}` }
  }
}

async function saveNumber(root: string, save: string, position: Position): Promise<number | undefined> {
  if (isSame(position.revision, save)) return position.revisionNumber
  return (await saveAt(root, save, { localOnly: true }))?.version
}

/** The address tells for which save it stands, and until when. */
function signedFor(url: URL, save: string): SignedUrl {
  if (!isSame(url.searchParams.get('at') ?? undefined, save)) {
    return { ok: false, error: 'the site signed another save of that file: try again' }
  }
  const seconds = Number(url.searchParams.get('x'))
  return { ok: true, url: url.href, expires: seconds > 0 ? seconds * 1000 : Date.now() + USUAL_LIFE_MS }
}

type SavedEntry = {
  name: string
  rel: string
  /** The local path it has, or would have. */
  path: string
  isDir: boolean
  size: number
  /** Something lies at its local path. */
  here: boolean
}

type SavedFolder = { ok: true; entries: SavedEntry[] } | { ok: false; entries: []; error: string }

/** A folder of the copy's current save as the vault holds it, telling what is on disk; of the last one sent where that waits. */
export async function saveFolder(root: string, given: string): Promise<SavedFolder> {
  const refused = (error: string): SavedFolder => ({ ok: false, entries: [], error })
  if (!hasDot(root)) return refused('that folder is not a project copy')
  const path = pathInProject(given)
  if (strays(path)) return refused('name a folder inside the project')
  const repository = publishedId(root)
  const position = repository ? await readPosition(root) : null
  if (!repository || !position) return refused('this copy is not in the cloud: its folder on disk is the whole of it')
  const { revision, remote } = position
  const listed = (save: string) => treeLevel(readerOf(repository), save, path)
  // The vault knows nothing of a save that was not sent. All that is new in one was written here.
  const nodes = (await listed(revision)) ?? (remote && !isSame(remote, revision) ? await listed(remote) : null)
  if (!nodes) return refused('the vault could not list that folder: try again')
  const entries = nodes
    .filter(({ path: rel }) => rel !== '' && !strays(rel))
    .map(({ path: rel, size, kind }) => {
      const segments = rel.split('/')
      const local = join(resolve(root), ...segments)
      return { name: segments.at(-1)!, rel, path: local, isDir: kind === 'dir', size, here: existsSync(local) }
    })
  return { ok: true, entries }
}

function readerOf(repository: string): RouteReader {
  return route => vaultGet(repository, route)
}

function strays(path: string): boolean {
  return path.split('/').some(segment => segment === '.' || segment === '..')
}

function isSame(one: string | undefined, other: string): boolean {
  return one !== undefined && one.toLowerCase() === other.toLowerCase()
}

type AtSave = { projectPath: string; rel: string; revision: string }

/** The address that stands for a file at a save. Nothing is stored there. */
export function atSavePath(root: string, save: string, rel: string): string {
  return join(resolve(root), DOT, 'at', save.toLowerCase(), ...rel.split(/[\\/]/))
}

/** What such an address stands for; null for any other path. */
export function atSaveOf(path: string): AtSave | null {
  // Looked at before the path is resolved, which would take the ".." parts away.
  const parts = path.split(/[\\/]/)
  const place = parts.includes('..') || parts.includes('.') ? null : copyOfPath(path)
  const [dot, at, revision, ...rel] = (place?.rel ?? '').split('/')
  if (!place || dot !== DOT || at !== 'at' || !isHash(revision) || rel.length === 0) return null
  return { projectPath: place.projectPath, rel: rel.join('/'), revision }
}
