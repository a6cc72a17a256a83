/*
 * Reads from the cloud which files a save changed, and a file's bytes at a save. Both reads first
 * pass through readerOf, which needs a credential and a well-formed id, and both report failure as
 * a refusal instead of throwing for a failed request. The list of changes comes from the API
 * origin and is asked for again when the cloud is busy; the bytes come from the auth origin and
 * are asked for once. Refusals without useful words of their own get a sentence chosen by status.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isId } from '../../base/ids.ts'
import { asFields, asList, fieldsOf, words } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { isBusyStatus } from './ask-cloud.ts'
import { bearerHeader, signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { fetchFromCloud } from './fetch-from-cloud.ts'
import { apiOrigin, keptOrigins } from './origins.ts'

const VAULT_READ_TIMEOUT_MS = 25_000
const RETRY_MS = 500
/**
 * Counts the first request too. With both tries timing out, a caller waits about 25 + 0.5 + 25 =
 * 50.5 seconds.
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
  // The change is asked for as a range from the save before: save 7 gives from=6 and to=7. Save 0
  // gives 0 and 0, never -1.
  const query = new URLSearchParams({ from: String(Math.max(0, save - 1)), to: String(save) })
  if (branch) query.set('branch', branch)
  const answer = await fetchRetrying(`${apiOrigin()}/v1/projects/${repository}/changed?${query}`, {
    headers: signedHeaders(reader.credential),
  })
  if (answer instanceof Response) {
    // A body that breaks off is read as empty text, so it ends in the refusal below and not in an
    // exception.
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

function letterOf(action: unknown): ChangedFile['change'] {
  if (action === 'add' || action === 'added') return 'A'
  // Any action that is neither an addition nor a deletion counts as modified, unknown ones
  // included.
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
    const answer = await fetchFromCloud(`${keptOrigins().auth}/api/p/${repository}/file?${query}`, {
      headers: bearerHeader(reader.credential),
    })
    if (!answer.ok) return { ok: false, error: fileRefusal(answer.status, await answer.text()) }
    const contentType = answer.headers.get('content-type') ?? 'application/octet-stream'
    // The site signs an address for one save of the file, and leads there.
    const at = new URL(answer.url).searchParams.get('at')?.toLowerCase()
    // The save is read from the address that the redirects ended at, in lower case. It is
    // undefined when that address has no such parameter, so callers must not count on it.
    return { ok: true, bytes: new Uint8Array(await answer.arrayBuffer()), contentType, save: at }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

function fileRefusal(status: number, text: string): string {
  // Without an error field, the first line of the text serves, cut to 300 characters.
  const said = words(fieldsOf(text).error) ?? (text.split('\n', 1)[0] ?? '').trim().slice(0, 300)
  // A bare "Not found" tells a person little, so a 404 with it becomes the sentence for 404, while
  // "branch is locked" with 409 becomes "branch is locked (409)".
  const plain = said === '' || /^(not found|not authorized)$/i.test(said)
  return plain ? vaultUnreachable(status) : `${said} (${status})`
}

function readerOf(repository: string): { ok: true; credential: string } | Refused {
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, error: 'sign in first' }
  // The id goes into the request path unescaped, so it is checked before either caller builds an
  // address.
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
      // Each try makes its own signal; one shared by both would already have fired when the second
      // try follows a timeout.
      const answer = await fetchFromCloud(address, { ...request, signal: AbortSignal.timeout(VAULT_READ_TIMEOUT_MS) })
      if (!isBusyStatus(answer.status)) return answer
      status = answer.status
      // The body of a busy answer is not read, so it is cancelled to let go of its connection.
      await answer.body?.cancel()
    } catch (error) {
      // AbortSignal.timeout fails with an error of this name, which tells a timeout from other
      // network failures.
      const tookTooLong = (error as Error).name === 'TimeoutError'
      failure = tookTooLong ? 'the vault took too long to answer' : (error as Error).message
    }
  }
  return { status, error: failure ?? `the vault did not answer (${status || 'no response'})` }
}

function vaultUnreachable(status: number, otherwise?: string): string {
  if (status === 401 || status === 403) return 'sign in again to read this from the vault'
  if (status === 404) return 'the vault does not have this commit'
  // Status 0 means that no try got an answer at all, as when both timed out.
  if (status === 0 || isBusyStatus(status)) return 'the vault did not answer. It may be busy: try again in a moment'
  return otherwise || 'could not read this from the vault'
}
