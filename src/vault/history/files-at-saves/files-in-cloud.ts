/*
 * Reads from the cloud what a save changed, what a file held at a save and what a folder of a save
 * lists. `commitFilesAt` and `fileAtRev` start from a project's folder, find its repository id and
 * pass it on to `commitChangedFiles` and `fileAtRevisionRemote`, which first get a credential
 * through `readerOf`. `treeLevel` and `treePage` stand apart: their caller brings the reader for
 * the route. Refusals and failed requests come back as values, an error text or null, so callers
 * check `ok` or null.
 */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isId } from '../../../base/ids.ts'
import { asFields, asList, fieldsOf, jsonOf, words } from '../../../base/json-of.ts'
import type { Refused } from '../../../base/refused.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { fetchFromCloud, isBusyStatus } from '../../cloud/ask-cloud.ts'
import { bearerHeader, signedHeaders } from '../../cloud/client-identity.ts'
import { currentShareCredential } from '../../cloud/credential.ts'
import { apiOrigin, keptOrigins } from '../../cloud/origins.ts'
import { repoIdOf } from '../../projects/repo-id.ts'
import { pathInProject } from '../../rules/path-in-project.ts'

/**
 * 512 KiB, or 524,288 bytes: a text of that size or more is written to the file but not returned
 * as `text`.
 */
const TEXT_MOST = 512 * 1024
const NO_ID = { ok: false, error: 'this project has no repository id yet' } as const

type ChangedFiles =
  { ok: true; files: { path: string; change: 'add' | 'modify' | 'delete' }[] } | { ok: false; error: string }

const CHANGES = { A: 'add', M: 'modify', D: 'delete' } as const

/** Which files one save changed, asked of the cloud. */
export async function commitFilesAt(root: string, save: number, branchId?: string): Promise<ChangedFiles> {
  const repository = repoIdOf(root)
  if (!repository) return NO_ID
  const changed = await commitChangedFiles(repository, save, branchId)
  if (!changed.ok) return changed
  return { ok: true, files: changed.files.map(({ path, change }) => ({ path, change: CHANGES[change] ?? 'modify' })) }
}

/** `path` is where the bytes were written; `text` comes with short texts. */
type FileRead = { ok: true; path: string; text?: string; contentType: string } | { ok: false; error: string }

/** One file at one save, read from the cloud into a file here. */
export async function fileAtRev(
  root: string,
  save: number,
  path: string,
  options: { branch?: string; outPath?: string } = {},
): Promise<FileRead> {
  const repository = repoIdOf(root)
  if (!repository) return NO_ID
  // The read ends before anything is written, so a refused one leaves no file or folder behind.
  const read = await fileAtRevisionRemote(repository, save, path, options.branch)
  if (!read.ok) return { ok: false, error: read.error || 'could not read that file' }
  // `docs/read me.txt` becomes `docs_read_me.txt`. Cutting to the last 80 characters keeps the end
  // of the name, where the extension is.
  const safeName = path.replace(/[^A-Za-z0-9._-]+/g, '_').slice(-80)
  // Without `outPath` a new temporary folder is made for the call, so reads of files with like
  // names do not overwrite one another.
  const file = options.outPath
    ? resolve(options.outPath)
    : join(mkdtempSync(join(tmpdir(), 'velloran-fileat-')), `${repository}-${save}-${safeName}`)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, read.bytes)
  const isShortText = read.contentType.startsWith('text/') && read.bytes.length < TEXT_MOST
  return {
    ok: true,
    path: file,
    contentType: read.contentType,
    ...(isShortText ? { text: Buffer.from(read.bytes).toString('utf8') } : {}),
  }
}

const VAULT_READ_TIMEOUT_MS = 25_000
const RETRY_MS = 500
/**
 * With both tries timing out a caller waits about 50.5 seconds: twice 25 and the half second
 * between.
 */
const TRIES = 2

type ChangedFile = { path: string; change: 'A' | 'D' | 'M' }

/** Which files a save changed, as the cloud holds it. */
export async function commitChangedFiles(
  repository: string,
  save: number,
  branch?: string,
): Promise<{ ok: true; files: ChangedFile[] } | Refused> {
  const reader = readerOf(repository)
  if (!reader.ok) return reader
  // A save is compared with the number before it: save 7 asks from 6 to 7. Save 0 asks from 0 to 0
  // rather than from -1.
  const query = new URLSearchParams({ from: String(Math.max(0, save - 1)), to: String(save) })
  if (branch) query.set('branch', branch)
  const answer = await fetchRetrying(`${apiOrigin()}/v1/projects/${repository}/changed?${query}`, {
    headers: signedHeaders(reader.credential),
  })
  if (answer instanceof Response) {
    const said = fieldsOf(await answer.text().catch(() => ''))
    if (!answer.ok || !said.ok) {
      const error = words(said.message) ?? words(said.error) ?? vaultUnreachable(answer.status)
      return { ok: false, error }
    }
    const changes = asList(said.changes).map(asFields)
    return { ok: true, files: changes.map(({ path, action }) => ({ path: String(path), change: letterOf(action) })) }
  }
  return { ok: false, error: vaultUnreachable(answer.status, answer.error) }
}

/**
 * Both spellings of adding and deleting are known; any other action, a missing one included,
 * counts as a modification.
 */
function letterOf(action: unknown): ChangedFile['change'] {
  if (action === 'add' || action === 'added') return 'A'
  return action === 'delete' || action === 'deleted' ? 'D' : 'M'
}

/** A file's bytes at a save, as the cloud holds it, and which save that is: merges can give its number to another one. */
export async function fileAtRevisionRemote(
  repository: string,
  save: number,
  path: string,
  branch?: string,
): Promise<{ ok: true; bytes: Uint8Array; contentType: string; save: string | undefined } | Refused> {
  const reader = readerOf(repository)
  if (!reader.ok) return reader
  const query = new URLSearchParams({ path, rev: String(save) })
  if (branch) query.set('branch', branch)
  try {
    // Asked once, without `fetchRetrying`. A throw here, or while the bytes come in, ends as a
    // refusal below.
    const answer = await fetchFromCloud(`${keptOrigins().auth}/api/p/${repository}/file?${query}`, {
      headers: bearerHeader(reader.credential),
    })
    if (!answer.ok) return { ok: false, error: fileRefusal(answer.status, await answer.text()) }
    const contentType = answer.headers.get('content-type') ?? 'application/octet-stream'
    // The site signs an address for one save of the file, and leads there.
    const at = new URL(answer.url).searchParams.get('at')?.toLowerCase()
    return { ok: true, bytes: new Uint8Array(await answer.arrayBuffer()), contentType, save: at }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/**
 * Prefers the cloud's own words, from the JSON `error` or else the first line, with the status
 * behind: `disk full (500)`. A bare `Not Found` says too little, so a 404 with it becomes the
 * sentence of `vaultUnreachable`.
 */
function fileRefusal(status: number, text: string): string {
  const said = words(fieldsOf(text).error) ?? (text.split('\n', 1)[0] ?? '').trim().slice(0, 300)
  const plain = said === '' || /^(not found|not authorized)$/i.test(said)
  return plain ? vaultUnreachable(status) : `${said} (${status})`
}

function readerOf(repository: string): { ok: true; credential: string } | Refused {
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, error: 'sign in first' }
  // The id goes into addresses as it is, so its form is checked before a request is made.
  return isId(repository) ? { ok: true, credential } : { ok: false, error: 'bad repository id' }
}

/** Asks again after a failure and when the cloud cannot answer; anything else is final. */
async function fetchRetrying(
  address: string,
  request: RequestInit,
): Promise<Response | { status: number; error: string }> {
  let status = 0
  let failure: string | undefined
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    if (attempt > 1) await wait(RETRY_MS)
    try {
      const answer = await fetchFromCloud(address, { ...request, signal: AbortSignal.timeout(VAULT_READ_TIMEOUT_MS) })
      // A status that is not busy ends the loop, even a refusal, as the caller has to read it.
      if (!isBusyStatus(answer.status)) return answer
      status = answer.status
      // The unread body is dropped so that it does not hold the connection during the next try.
      await answer.body?.cancel()
    } catch (error) {
      const tookTooLong = (error as Error).name === 'TimeoutError'
      failure = tookTooLong ? 'the vault took too long to answer' : (error as Error).message
    }
  }
  return { status, error: failure ?? `the vault did not answer (${status || 'no response'})` }
}

function vaultUnreachable(status: number, otherwise?: string): string {
  if (status === 401 || status === 403) return 'sign in again to read this from the vault'
  if (status === 404) return 'the vault does not have this commit'
  // Status 0 stands for no answer at all, which is what `fetchRetrying` gives when every try
  // threw.
  if (status === 0 || isBusyStatus(status)) return 'the vault did not answer. It may be busy: try again in a moment'
  return otherwise || 'could not read this from the vault'
}

/** Asks a route of one repository on the vault. */
export type RouteReader = (route: string) => Promise<{ status: number; text: string }>

type TreeNode = { path: string; size: number; kind: unknown }

/** One folder of a save as the vault lists it, all its pages; null when one cannot be read. */
export async function treeLevel(read: RouteReader, save: string, folder: string): Promise<TreeNode[] | null> {
  const nodes: TreeNode[] = []
  // Pages count from 0: with 3 pages the loop ends after page 2. One unreadable page gives up the
  // whole folder, so a caller never takes part of a list for all of it.
  for (let page = 0; ; page++) {
    const listed = await treePage(read, save, folder, page)
    if (!listed) return null
    for (const node of listed.nodes) nodes.push(node)
    if (page + 1 >= listed.pages) return nodes
  }
}

export async function treePage(
  read: RouteReader,
  save: string,
  folder: string,
  page: number,
): Promise<{ nodes: TreeNode[]; pages: number } | null> {
  try {
    const { status, text } = await read(`tree?signature=${save}&prefix=${encodeURIComponent(folder)}&page=${page}`)
    const said = jsonOf(text)
    if (status !== 200 || said === null) return null
    const { header, nodes } = asFields(said)
    // A missing or zero page count is taken as 1, so that `treeLevel` stops after this page.
    return { nodes: asList(nodes).flatMap(nodeIn), pages: Number(asFields(header).pages) || 1 }
  } catch {
    return null
  }
}

/**
 * Gives a list so that `flatMap` can leave out an entry without a path; a size that is no number
 * becomes 0.
 */
function nodeIn(value: unknown): TreeNode[] {
  const { path, size, kind } = asFields(value)
  return typeof path === 'string' ? [{ path: pathInProject(path), size: Number(size) || 0, kind }] : []
}
