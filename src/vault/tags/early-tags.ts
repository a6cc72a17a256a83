import { isRecent } from '../../base/recent.ts'
import { pathKey } from '../../install/path-key.ts'
import type { TaggedAnswer } from '../cloud/ask-with-token.ts'
import { vaultAsk } from '../cloud/vault-requests.ts'
import { stopSignal } from '../engine/stopping.ts'
import { readCopy } from './tag-copy.ts'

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
export async function readTags(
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
