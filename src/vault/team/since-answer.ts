import { asFields, jsonOf } from '../../base/json-of.ts'
import { SUPERPOSED_FILE } from '../rules/clash-files.ts'
import type { BoardThread, PostedEntry } from './board-records.ts'
import { encodeCursor, type SinceCursor, type SincePoint } from './since-cursor.ts'
import { changesTold, differencesTold, type KnownTags, type TagChange, type TagsSince } from './since-tags.ts'

/** The most saves that one answer lists. */
const SINCE_SAVES = 100

export type SinceSave = { number: number; signature: string; message: string; by: string; at: unknown; ai?: unknown }
export type FileChange = { path: string; action: string }
/** A change of the end or the marks of a thread or entry. */
export type ThreadClock = { thread: BoardThread } & Record<string, unknown>
export type BoardNews = { entries: PostedEntry[]; clocks: ThreadClock[]; more?: true }

/** What moved on the vault for a branch since a point. */
export type SinceAnswer = {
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
  /** The unsaved paths that the answer was narrowed to. */
  mine?: string[]
  whole?: 'tags'[]
}

export type HistoryItem = {
  signature: string
  number: number
  commit_message: string
  created_by: string
  timestamp: unknown
  ai?: unknown
}

/** What the comparison reads. Any failure fails the whole answer: half of the news would pass for all of it. */
export type SinceReader = {
  head(branch: string): Promise<Pick<SincePoint, 'revision' | 'number'> | null>
  /** The newest saves of a branch, newest first. */
  history(branch: string, count: number): Promise<HistoryItem[]>
  diff(from: string, to: string): Promise<FileChange[]>
  tagsSince(version: number): Promise<TagsSince>
  threadsSince(batch: number): Promise<BoardNews & { version: number }>
  /** The record of clashes at a save that has one. */
  superposedAt(save: number): Promise<string>
  knownTags(): KnownTags | null
  unsaved(): Promise<string[]>
}

/** Everything that moved since the cursor, and the cursor for the next question. */
export async function sinceOf(
  reader: SinceReader,
  cursor: SinceCursor,
  { mine = false }: { mine?: boolean } = {},
): Promise<SinceAnswer> {
  const { branch, ...since } = cursor
  const [head, tagsRead, board, unsaved] = await Promise.all([
    reader.head(branch),
    reader.tagsSince(since.tags),
    reader.threadsSince(since.threads),
    mine ? reader.unsaved() : [],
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
  return mine ? narrowed(reader, answer, unsaved) : answer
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

/** Only what concerns the unsaved paths. */
async function narrowed(reader: SinceReader, answer: SinceAnswer, unsaved: string[]): Promise<SinceAnswer> {
  const mine = [...new Set(unsaved.map(path => path.replaceAll('\\', '/')))].sort()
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
