import { asFields, jsonOf } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { branchIdOf } from '../history/position.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import { projectRootOf } from '../projects/project-of-path.ts'
import { SUPERPOSED_FILE } from '../rules/own-folders.ts'
import type { BoardThread } from './board-records.ts'
import { type NewsOrder, orderFirst, parseNewsFirst } from './news-first.ts'
import { type PresenceMachine, projectPresence } from './presence.ts'
import {
  type BoardNews,
  type FileChange,
  type Preferred,
  type SinceReader,
  sinceReader,
  unsavedPaths,
} from './since-reader.ts'
import {
  type Anchor,
  cursorAfterSwitch,
  decodeCursor,
  encodeCursor,
  type SinceCursor,
  type SincePoint,
  sinceAnchor,
} from './since-start.ts'
import { changesTold, differencesTold, type TagChange, type TagsSince } from './since-tags.ts'
import { markNotHere } from './thread-read.ts'

const NOT_HOSTED = 'since reads a hosted project: push it first (`quarn push`)'
const PATHS_FIRST = 200

type SinceOptions = {
  /** The cursor of an earlier answer; without one the news start where this copy last met the vault. */
  cursor?: string | undefined
  /** Only what concerns files that were changed here and not sent. */
  mine?: boolean | undefined
  /** What the team's posts are to begin with, as people type it. */
  first?: string | undefined
  /** All of the team's posts, however many parts the board tells them in; else `more` says that some are left. */
  whole?: true
}

export type ProjectNews = SinceAnswer & {
  /** Other computers with agents at work in the project. */
  working?: PresenceMachine[]
  first?: NewsOrder
}

/** What moved on the vault for a project's branch, safe to show. */
export async function projectSince(folder: string, options: SinceOptions = {}): Promise<ProjectNews | Refused> {
  return plainDeep(await projectSinceRaw(folder, options))
}

async function projectSinceRaw(folder: string, options: SinceOptions = {}): Promise<ProjectNews | Refused> {
  if (options.first === undefined) return newsOf(folder, options)
  const order = parseNewsFirst(options.first)
  if (order.error !== undefined) return refused(order.error)
  const { first } = order
  const root = projectRootOf(folder) ?? folder
  const editing = first.includes('editing') ? await unsavedPaths(root) : []
  const branch = await branchIdOf(root)
  const news = await newsOf(folder, options, {
    authors: first.filter(criterion => criterion.startsWith('author:')).map(text => text.slice('author:'.length)),
    branch: first.includes('branch') ? branch : null,
    paths: editing.slice(0, PATHS_FIRST),
  })
  if (!news.ok) return news
  const entries = orderFirst(news.threads.entries, first, { editing, branch })
  return { ...news, threads: { ...news.threads, entries }, first }
}

async function newsOf(
  folder: string,
  { cursor, mine, whole }: SinceOptions,
  prefer?: Preferred,
): Promise<ProjectNews | Refused> {
  const project = tagsRoot(folder, NOT_HOSTED)
  if (!project.ok) return project
  const from = cursor === undefined ? await sinceAnchor(project) : await cursorGiven(project, cursor)
  if (!from.ok) return from
  try {
    const reader = sinceReader(project, from.cursor.branch, { prefer, whole, page: from.page })
    const answer = await sinceOf(reader, from.cursor, { mine: mine === true })
    const working = await workingElsewhere(project)
    const threads = { ...answer.threads, entries: await markedEntries(project, answer) }
    return { ...answer, threads, ...(working.length > 0 && { working }) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

async function cursorGiven(project: HostedProject, text: string): Promise<Anchor | Refused> {
  const cursor = decodeCursor(text)
  if (cursor) return { ok: true, cursor: await cursorAfterSwitch(project, cursor) }
  return refused('that is not a cursor from `quarn since`: pass back the one an answer printed')
}

/** The entries, with those marked that were written at a save which this copy lacks. */
async function markedEntries({ root }: HostedProject, { threads }: SinceAnswer): Promise<typeof threads.entries> {
  const marked = await markNotHere(
    root,
    threads.entries.map(({ entry }) => entry),
  )
  return threads.entries.map(({ thread }, index) => ({ thread, entry: marked[index]! }))
}

async function workingElsewhere({ root }: HostedProject): Promise<PresenceMachine[]> {
  const presence = await projectPresence(root).catch(() => null)
  return presence?.ok ? presence.machines.filter(({ mine }) => !mine) : []
}

/** The most saves that one answer lists. */
const SINCE_SAVES = 100

export type SinceSave = { number: number; signature: string; message: string; by: string; at: unknown; ai?: unknown }
/** What moved on the vault for a branch since a point. */
type SinceAnswer = {
  ok: true
  branch: string
  since: SincePoint
  now: SincePoint
  /** Newest first. */
  saves: SinceSave[]
  /** What differs between the saves of the two points. */
  files: FileChange[]
  tags: TagChange[]
  threads: BoardNews
  /** Clashes kept side by side that are new, and those that were settled. */
  superpositions: { opened: string[]; settled: string[] }
  /** Names the point reached, for the next question. */
  cursor: string
  /** The paths changed here and not sent, which the answer was narrowed to. */
  mine?: string[]
  whole?: 'tags'[]
}

/** Everything that moved since the cursor, and the cursor for the next question. */
export async function sinceOf(
  reader: SinceReader,
  cursor: SinceCursor,
  { mine = false }: { mine?: boolean } = {},
): Promise<SinceAnswer> {
  const { branch, ...since } = cursor
  const [head, tagsRead, board, unsent] = await Promise.all([
    reader.head(branch),
    reader.tagsSince(since.tags),
    reader.threadsSince(since.threads),
    mine ? reader.unsent() : [],
  ])
  const { revision, number } = head ?? since
  const now: SincePoint = { revision, number, tags: tagsRead.version, threads: board.version }
  const moved = revision !== since.revision
  const saves = moved ? await savesBetween(reader, branch, since, now) : []
  const files = moved ? await reader.diff(since.revision, revision) : []
  const { tags, whole } = tagsTold(reader, tagsRead, since.tags)
  const answer: SinceAnswer = {
    ok: true,
    branch,
    since,
    now,
    saves,
    files: files.map(({ path, action }) => ({ path, action })),
    tags,
    threads: { entries: board.entries, clocks: board.clocks, ...(board.more && { more: true }) },
    superpositions: await clashesBetween(reader, files, since.number, number),
    cursor: encodeCursor({ branch, ...now }),
    ...(whole && { whole: ['tags'] }),
  }
  return mine ? narrowed(reader, answer, unsent) : answer
}

async function savesBetween(
  reader: SinceReader,
  branch: string,
  since: SincePoint,
  now: SincePoint,
): Promise<SinceSave[]> {
  const rows = await reader.history(branch, SINCE_SAVES)
  // A save that landed after the head was read belongs to the next answer.
  const from = Math.max(
    0,
    rows.findIndex(({ signature }) => signature === now.revision),
  )
  const end = rows.findIndex(({ signature, number }) => signature === since.revision || number <= since.number)
  return rows.slice(from, end < 0 ? rows.length : end).map(row => ({
    number: row.number,
    signature: row.signature,
    message: row.commit_message,
    by: row.created_by,
    at: row.timestamp,
    ...(row.ai !== undefined && row.ai !== null && { ai: row.ai }),
  }))
}

function tagsTold(reader: SinceReader, read: TagsSince, since: number): { tags: TagChange[]; whole?: true } {
  const now = Date.now()
  const known = reader.knownTags()
  if (read.changes) return { tags: changesTold(read.changes, known, now) }
  if (read.version === since) return { tags: [] }
  // Tags newer than the point asked about would hide what changed since.
  const before = known && known.version <= since ? known : null
  return { tags: differencesTold(read, before, now), whole: true }
}

/** The record of clashes tells them by what it holds at both ends. */
async function clashesBetween(
  reader: SinceReader,
  files: FileChange[],
  from: number,
  to: number,
): Promise<SinceAnswer['superpositions']> {
  const change = files.find(({ path }) => path === SUPERPOSED_FILE)
  if (!change) return { opened: [], settled: [] }
  const [before, after] = await Promise.all([
    /^add/i.test(change.action) ? null : reader.superposedAt(from),
    /^del/i.test(change.action) ? null : reader.superposedAt(to),
  ])
  const [old, now] = [superposedPaths(before), superposedPaths(after)]
  return {
    opened: [...now].filter(path => !old.has(path)).sort(),
    settled: [...old].filter(path => !now.has(path)).sort(),
  }
}

/** The paths that a record of clashes names; none for any other text. */
function superposedPaths(text: string | null): Set<string> {
  const { v, paths } = asFields(jsonOf(text ?? ''))
  return new Set(v === 1 ? Object.keys(asFields(paths)) : [])
}

/** Only what concerns these paths. */
async function narrowed(reader: SinceReader, answer: SinceAnswer, unsent: string[]): Promise<SinceAnswer> {
  const mine = [...new Set(unsent.map(path => path.replaceAll('\\', '/')))].sort()
  const keys = new Set(mine.map(path => path.toLowerCase()))
  const touches = (path: string) => keys.has(path.replaceAll('\\', '/').toLowerCase())
  const onMine = ({ thread }: { thread: BoardThread }) => thread.level === 'file' && touches(thread.label ?? '')
  const { saves, files, tags, threads, superpositions } = answer
  return {
    ...answer,
    saves: await savesTouching(reader, saves, answer.since.revision, touches),
    files: files.filter(({ path }) => touches(path)),
    tags: tags.filter(({ kind, path }) => kind === 'file' && touches(path)),
    threads: { ...threads, entries: threads.entries.filter(onMine), clocks: threads.clocks.filter(onMine) },
    superpositions: {
      opened: superpositions.opened.filter(touches),
      settled: superpositions.settled.filter(touches),
    },
    mine,
  }
}

async function savesTouching(
  reader: SinceReader,
  saves: SinceSave[],
  since: string,
  touches: (path: string) => boolean,
): Promise<SinceSave[]> {
  const kept: SinceSave[] = []
  let before = since
  for (const save of saves.toReversed()) {
    const changes = await reader.diff(before, save.signature)
    if (changes.some(({ path }) => touches(path))) kept.unshift(save)
    before = save.signature
  }
  return kept
}
