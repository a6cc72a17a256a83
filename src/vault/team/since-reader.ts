import { asFields, jsonOf, recordsWith } from '../../base/json-of.ts'
import { answeredWords } from '../cloud/ask-cloud.ts'
import { BOARD_CLOSED, boardFetch } from '../cloud/team-requests.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { fileAtRevisionRemote } from '../history/files-at-saves/files-in-cloud.ts'
import { outgoing } from '../history/outgoing.ts'
import { projectStatusQuiet } from '../history/project-status.ts'
import { versionDiffQuiet } from '../history/version-diff.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import { SUPERPOSED_FILE } from '../rules/own-folders.ts'
import { serviceTagsSince } from '../service-calls/hand-to-service.ts'
import { readCopy } from '../tags/tag-copy.ts'
import { changesIn, wholeTags } from '../tags/tag-records.ts'
import { type BoardThread, boardConcerns, type PostedEntry, postsIn, threadsIn } from './board-records.ts'
import type { KnownTags, TagsSince } from './since-tags.ts'
import { boardAt } from './team-board.ts'

export type FileChange = { path: string; action: string }
/** A change of the end or the marks of a thread or entry. */
type ThreadClock = { thread: BoardThread } & Record<string, unknown>
export type BoardNews = { entries: PostedEntry[]; clocks: ThreadClock[]; more?: true }

type HistoryItem = {
  signature: string
  number: number
  commit_message: string
  created_by: string
  timestamp: unknown
  ai?: unknown
}

/** What the comparison reads. Any failure fails the whole answer: half of the news would pass for all of it. */
export type SinceReader = {
  head(branch: string): Promise<{ revision: string; number: number } | null>
  /** The newest saves of a branch, newest first. */
  history(branch: string, count: number): Promise<HistoryItem[]>
  diff(from: string, to: string): Promise<FileChange[]>
  tagsSince(version: number): Promise<TagsSince>
  threadsSince(batch: number): Promise<BoardNews & { version: number }>
  /** The record of clashes at a save that has one. */
  superposedAt(save: number): Promise<string>
  knownTags(): KnownTags | null
  /** What the person has changed and not sent. */
  unsent(): Promise<string[]>
}

/** What the board is to send first. */
export type Preferred = { authors: string[]; branch: string | null; paths: string[] }

/** Saves of a branch that were read already, newest first. */
export type HistoryPage = { branch: string; size: number; items: HistoryItem[] }

/** Reads the news of a hosted project from the vault, the team's board and the copy. */
export function sinceReader(
  project: HostedProject,
  branch: string,
  { prefer, whole, page }: { prefer?: Preferred; whole?: true; page?: HistoryPage },
): SinceReader {
  const { root, id } = project
  const history = async (branch: string, count: number, what: string) =>
    pageOf(page, branch, count) ?? (await readHistory(id, branch, count, what))
  return {
    async head(branch) {
      const [newest] = await history(branch, 1, 'the head of the branch')
      return newest ? { revision: newest.signature, number: newest.number } : null
    },
    history: (branch, count) => history(branch, count, 'the history'),
    async diff(from, to) {
      const answer = await vaultGet(id, `diff?from_signature=${from}&to_signature=${to}`)
      return recordsWith<FileChange>(must(answer, 'what changed').changes, 'path')
    },
    tagsSince: version => tagsSince(project, version),
    threadsSince: batch => threadsSince(id, batch, { prefer, whole }),
    async superposedAt(save) {
      const file = await fileAtRevisionRemote(id, save, SUPERPOSED_FILE, branch)
      if (!file.ok) throw new Error(file.error)
      return Buffer.from(file.bytes).toString('utf8')
    },
    knownTags: () => readCopy(root),
    unsent: () => unsentPaths(root),
  }
}

/** The paths of a copy's unsaved files; none when they cannot be read. */
export async function unsavedPaths(root: string): Promise<string[]> {
  const status = await projectStatusQuiet(root).catch(() => null)
  return status?.ok ? status.files.map(({ rel }) => rel) : []
}

/** The same with those of saves that no push has sent yet. */
async function unsentPaths(root: string): Promise<string[]> {
  const { saves } = await outgoing(root)
  const before = saves.at(-1)?.parents[0]
  const apart = before ? await versionDiffQuiet(root, before, saves[0]!.signature) : undefined
  return [...(await unsavedPaths(root)), ...(apart?.ok ? apart.files.map(({ path }) => path) : [])]
}

/** The newest saves of a branch on the vault. */
export async function readHistory(
  repository: string,
  branch: string,
  count: number,
  what: string,
): Promise<HistoryItem[]> {
  const answer = await vaultGet(repository, `history?branch=${branch}&limit=${count}`)
  const items = recordsWith<HistoryItem>(must(answer, what).items, 'signature')
  return items.map(item => ({ ...item, signature: item.signature.toLowerCase() }))
}

/** The part of a page that a read asks for, when the page reaches that far. */
function pageOf(page: HistoryPage | undefined, branch: string, count: number): HistoryItem[] | undefined {
  if (!page || page.branch !== branch.toLowerCase() || count > page.size) return undefined
  return page.items.length < page.size || page.items.length >= count ? page.items.slice(0, count) : undefined
}

/** The background service heard the changes already when it runs. */
async function tagsSince({ root, id }: HostedProject, version: number): Promise<TagsSince> {
  const heard = await serviceTagsSince(root, version)
  if (heard) return { version: heard.version, changes: changesIn(heard.changes) }
  const said = versioned(await vaultGet(id, `tags?since=${version}`), 'the tags')
  if (Array.isArray(said.changes)) return { version: said.version, changes: changesIn(said.changes) }
  return wholeTags(said)
}

async function threadsSince(
  repository: string,
  batch: number,
  { prefer, whole }: { prefer: Preferred | undefined; whole: true | undefined },
): Promise<BoardNews & { version: number }> {
  const board = await boardAt({ id: repository })
  if (!board.ok) throw new Error(board.error)
  const query = new URLSearchParams()
  if (prefer?.authors.length) query.set('first_authors', prefer.authors.join(','))
  if (prefer?.branch) query.set('first_branch', prefer.branch)
  if (prefer?.paths.length) query.set('first_paths', prefer.paths.join(','))
  const concerns = ({ thread }: { thread: unknown }) =>
    threadsIn([thread]).some(thread => boardConcerns(thread, repository))
  const [entries, clocks]: [PostedEntry[], ThreadClock[]] = [[], []]
  for (let since = batch; ; ) {
    query.set('since', String(since))
    const answer = await boardFetch(board.team, { query }).catch(whyNot)
    // Whoever was invited to the project alone hears all but the team's talk.
    if (answer === BOARD_CLOSED) return { version: since, entries, clocks }
    const said = versioned(answer, 'the board')
    const { version } = said
    entries.push(...postsIn(said.entries).filter(concerns))
    clocks.push(...recordsWith<ThreadClock>(said.clocks).filter(concerns))
    // Whoever asked again from the same point would hear the same again, for ever.
    const hasMore = said.more === true && version > since
    if (!hasMore || !whole) return { version, entries, clocks, ...(hasMore && { more: true as const }) }
    since = version
  }
}

/** The board's refusal of this person; anything else that went wrong is thrown on. */
function whyNot(error: Error): typeof BOARD_CLOSED {
  if (error.message === BOARD_CLOSED) return BOARD_CLOSED
  throw error
}

type Answered = { status: number; text: string }

/** The fields of an answer; any that is no answer to the question fails the read, naming what was read. */
function must({ status, text }: Answered, what: string): Record<string, unknown> {
  if (status === 404) {
    throw new Error(`the vault has no such project, or you cannot open it (reading ${what}: ${text.slice(0, 160)})`)
  }
  if (status >= 400) throw new Error(answeredWords({ status, text }, `reading ${what}`))
  const said = jsonOf(text)
  if (said === null) throw new Error(`the answer for ${what} was not JSON`)
  return asFields(said)
}

/** The same of an answer that tells how far it goes: without that, the next news would begin at the beginning. */
function versioned(answer: Answered, what: string): Record<string, unknown> & { version: number } {
  const said = must(answer, what)
  if (!Number.isInteger(said.version)) throw new Error(`the answer for ${what} has no version`)
  return said as { version: number }
}
