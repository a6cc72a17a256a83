import { asFields, asList, fieldsOf, jsonOf, recordsWith, words } from '../../base/json-of.ts'
import { answeredWords } from '../cloud/answered-words.ts'
import { isBusyStatus } from '../cloud/ask-cloud.ts'
import { isStaleAnswer, type TaggedAnswer } from '../cloud/ask-with-token.ts'
import { SIGN_IN_FIRST, vaultAsk } from '../cloud/vault-requests.ts'
import { mintTakenDown } from '../cloud/vault-tokens.ts'
import { stopSignal } from '../engine/stopping.ts'
import { readPosition } from '../history/position.ts'
import { handToService } from '../service-calls/hand-to-service.ts'
import { readTags } from './early-tags.ts'
import { fileIdsAt } from './file-ids.ts'
import type { BatchFailure, FetchedTags, TagAnswer, TagCall, TagIO, TagItem } from './tag-records.ts'
import { changesIn, wholeTags, withWords } from './tags-told.ts'

const SEND_MS = 60_000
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
  if (status === 404) return { status: 'error', error: 'the vault has no such project, or you cannot open it' }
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
