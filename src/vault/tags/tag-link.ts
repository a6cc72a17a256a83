import { relative, resolve, sep } from 'node:path'
import { asFields, asList, fieldsOf, jsonOf, recordsWith, words } from '../../base/json-of.ts'
import { pause } from '../../base/pause.ts'
import { isRecent } from '../../base/times.ts'
import { pathKey } from '../../install/path-key.ts'
import { answeredWords, isBusyStatus } from '../cloud/ask-cloud.ts'
import { isStaleAnswer, SIGN_IN_FIRST, type TaggedAnswer, vaultAsk } from '../cloud/vault-requests.ts'
import { mintTakenDown } from '../cloud/vault-tokens.ts'
import { kelmStream } from '../engine/kelm.ts'
import { kelmRows, lastOutputLine } from '../engine/output/output-lines.ts'
import { withPathList } from '../engine/path-args.ts'
import { stopSignal } from '../engine/stopping.ts'
import { readPosition } from '../history/position.ts'
import { handToService } from '../service-calls/hand-to-service.ts'
import { readCopy } from './tag-copy.ts'
import {
  type BatchFailure,
  changesIn,
  type FetchedTags,
  type TagAnswer,
  type TagCall,
  type TagIO,
  type TagItem,
  wholeTags,
  withWords,
} from './tag-records.ts'

const SEND_MS = 60_000
/** What the vault says of a project to whoever is not on it. */
export const NOT_OPEN = 'the vault has no such project, or you cannot open it'
const REFUSED_TOKEN = 'the vault refused a fresh token'

/** A project's tags on the vault, and its files' ids in the engine. */
export function tagIO(root: string, repository: string): TagIO {
  return {
    root,
    fetchCopy: (etag, since) => fetchTags(root, repository, etag, since),
    postTagCalls: calls => postTagCalls(repository, calls),
    fileIds: paths => fileIdsAt(root, paths),
    revision: async () => (await readPosition(root))?.revision ?? null,
    handoff: () => handToService(root),
  }
}

async function fetchTags(
  root: string,
  repository: string,
  etag: string | null,
  since: number | null,
): Promise<FetchedTags> {
  let answer: TaggedAnswer
  try {
    answer = await readTags(root, repository, etag, since)
  } catch (error) {
    return { status: 'error', error: (error as Error).message.slice(0, 160) }
  }
  const { status, text } = answer
  if (status === 304) return { status }
  if (status === 404) return { status: 'error', error: NOT_OPEN }
  if (isStaleAnswer(status, text)) return { status: 'error', error: REFUSED_TOKEN }
  const fields = fieldsOf(text)
  // An answer about something else, taken for the tags, would leave none of them here.
  if (status < 200 || status > 299 || !Number.isInteger(fields.version)) {
    return { status: 'error', error: words(fields.message) ?? answeredWords({ status }) }
  }
  if (Array.isArray(fields.changes)) {
    const [since, version] = [number(fields.since), number(fields.version)]
    return { status: 200, etag: answer.etag, changes: { since, version, changes: changesIn(fields.changes) } }
  }
  return { status: 200, etag: answer.etag, body: wholeTags(fields) }
}

const READ_MS = 15_000
/** An early answer older than this tells too little of what the vault holds now. */
const EARLY_MS = 30_000

type Asked = { at: number; route: string; etag: string | null; got: Promise<TaggedAnswer | null> }

/** Reads that were begun just before a transfer, by the copy's path key. */
const tagsAsked = new Map<string, Asked>()

/** Starts reading a project's tags while its transfer runs; the refresh after it takes the answer. */
export function askTagsEarly(root: string, repository: string): Promise<TaggedAnswer | null> {
  const copy = readCopy(root)
  const route = tagsRoute(copy?.version ? copy.version : null)
  const etag = copy?.etag ?? null
  const got = ask(repository, route, etag).catch(() => null)
  tagsAsked.set(pathKey(root), { at: Date.now(), route, etag, got })
  return got
}

/** The transfer failed: nothing will take the answer. */
export function dropEarlyTags(root: string): void {
  tagsAsked.delete(pathKey(root))
}

/** Reads a project's tags, from the early read when it asked the very same. Fails as `vaultAsk` does. */
async function readTags(
  root: string,
  repository: string,
  etag: string | null,
  since: number | null,
): Promise<TaggedAnswer> {
  const route = tagsRoute(since)
  const early = tagsAsked.get(pathKey(root))
  if (early?.route === route && early.etag === etag) {
    tagsAsked.delete(pathKey(root))
    const answer = isRecent(early.at, EARLY_MS) ? await early.got : null
    if (answer) return answer
  }
  return ask(repository, route, etag)
}

function tagsRoute(since: number | null): string {
  return since === null ? 'tags' : `tags?since=${since}`
}

function ask(repository: string, route: string, etag: string | null): Promise<TaggedAnswer> {
  const headers: Record<string, string> = etag === null ? {} : { 'if-none-match': etag }
  return vaultAsk(repository, route, { headers, timeoutMs: READ_MS }, stopSignal())
}

async function postTagCalls(repository: string, calls: TagCall[]): Promise<TagAnswer[] | BatchFailure> {
  const headers = { 'content-type': 'application/json' }
  const request = { method: 'POST', headers, body: JSON.stringify({ calls }), timeoutMs: SEND_MS }
  try {
    const answer = await vaultAsk(repository, 'tags', request, stopSignal())
    return isStaleAnswer(answer.status, answer.text)
      ? { error: REFUSED_TOKEN }
      : tagAnswersOf(answer.status, jsonOf(answer.text))
  } catch (error) {
    const said = (error as Error).message.slice(0, 160)
    // Without a token for want of the network, the calls can still be made later.
    const lasts = said === SIGN_IN_FIRST || said === mintTakenDown(repository)
    return lasts ? { error: said } : { error: said, unreachable: true }
  }
}

/** What the vault answered to each call of a batch, or why it took none. */
export function tagAnswersOf(status: number, body: unknown): TagAnswer[] | BatchFailure {
  const { answers, message } = asFields(body)
  const answered = answeredWords({ status })
  const isFine = status >= 200 && status <= 299
  // An answer that was cut off tells nothing of the calls, which may be sent again.
  if (isBusyStatus(status) || (isFine && (body ?? null) === null)) {
    return { error: answered, unreachable: true, defect: status === 500 }
  }
  return isFine && Array.isArray(answers) ? answers.map(asFields).map(tagAnswer) : { error: words(message) ?? answered }
}

function tagAnswer(answer: Record<string, unknown>): TagAnswer {
  if (answer.ok !== true) return { ok: false, error: words(answer.message) ?? 'the vault refused this call' }
  const renewed = number(answer.renewed)
  return {
    ok: true,
    changed: number(answer.changed),
    ...(renewed > 0 && { renewed }),
    items: recordsWith<TagItem>(answer.items, 'kind').map(withWords),
    missing: asList(answer.missing).map(String),
    ...(answer.version !== undefined && { version: number(answer.version) }),
  }
}

function number(value: unknown): number {
  return Number(value) || 0
}

type FileInfo = { path?: string; context?: string; isFile?: boolean }

/**
 * The engine's ids of a project's files, in lower case, by path. A tag follows its file by this id. Throws when the
 * engine did not answer: that is not the same as knowing none of them.
 */
export async function fileIdsAt(root: string, paths: readonly string[]): Promise<Map<string, string>> {
  const targets: string[] = []
  for (const path of paths) {
    await pause()
    const target = targetAt(root, path)
    if (target !== null) targets.push(target)
  }
  if (targets.length === 0) return new Map()
  const ids = new Map<string, string>()
  let hasAnswered = false
  // Line by line: a project may have tens of thousands of tagged files.
  const onLine = (line: string) => {
    for (const { path, context, isFile } of kelmRows<FileInfo>(line, 'fileInfo')) {
      hasAnswered = true
      if (path && context && isFile) ids.set(inProject(root, path), context.toLowerCase())
    }
  }
  const run = await withPathList(targets, list =>
    kelmStream(root, ['--json', 'file', 'info', '--targets', list], {
      offline: true,
      viaResident: true,
      onLine,
    }),
  )
  if (!run.ok && !hasAnswered) throw new Error(lastOutputLine(run.out, 160) ?? 'the engine did not answer')
  return ids
}

/** The vault names these paths: one may hold a line break, which would name another file, or lead out of the project. */
function targetAt(root: string, path: string): string | null {
  const target = resolve(root, path)
  const inside = relative(resolve(root), target)
  const strays = inside === '' || inside === '..' || inside.startsWith(`..${sep}`) || resolve(inside) === inside
  return strays || /[\r\n\0]/.test(path) ? null : target
}

/** The engine answers a path in the project or the whole of it. */
function inProject(root: string, path: string): string {
  const given = path.replaceAll(sep, '/')
  const folder = `${root.replaceAll(sep, '/').replace(/\/+$/, '')}/`
  return given.toLowerCase().startsWith(folder.toLowerCase()) ? given.slice(folder.length) : given
}
