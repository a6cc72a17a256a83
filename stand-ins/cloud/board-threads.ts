import { hashOf } from '../store/hashes.ts'
import { type CloudState, newId } from './cloud-state.ts'

export type Level = 'team' | 'project' | 'folder' | 'file'
/** What a thread is about: the team itself (an empty key), a project's id, or `<id>:<path>`. */
export type Place = { level: Level; key: string; label?: string }

export type Thread = Place & {
  tk: string
  meta: ThreadMeta
  /** Ids of entries, the newest pin first. */
  pinned: string[]
  /** Deleted, or at its end. */
  hidden: boolean
}
type ThreadMeta = { title?: string; hidden?: boolean; expires?: number }

/**
 * Kept copies know a thread by its `tk`, which it has before anybody wrote to it. A path has one thread, whether it was
 * taken for a file or for a folder when that began.
 */
export function threadAt(state: CloudState, team: string, place: Place, now: number): Thread {
  const level = place.level === 'folder' || place.level === 'file' ? 'path' : place.level
  const tk = `${level}-${hashOf(place.key).slice(0, 24)}`
  const row = state.prepare('SELECT * FROM threads WHERE team = ? AND tk = ?').get(team, tk)
  return row ? threadOf(row, now) : { tk, ...place, meta: {}, pinned: [], hidden: false }
}

export function keepThread(state: CloudState, team: string, thread: Thread): void {
  const { tk, level, key, label = null, meta, pinned } = thread
  state
    .prepare(
      `INSERT INTO threads (team, tk, level, key, label, meta, pinned)
       VALUES (@team, @tk, @level, @key, @label, @meta, @pinned)
       ON CONFLICT (team, tk) DO UPDATE SET meta = @meta, pinned = @pinned`,
    )
    .run({ team, tk, level, key, label, meta: JSON.stringify(meta), pinned: JSON.stringify(pinned) })
}

/** The threads that somebody wrote to, in the order of their beginning. */
export function threadsOf(state: CloudState, team: string, after: number, limit: number, now: number) {
  const rows = state.prepare(
    'SELECT rowid AS place, * FROM threads WHERE team = ? AND rowid > ? ORDER BY rowid LIMIT ?',
  )
  return (rows.all(team, after, limit) as { place: number }[]).map(row => ({
    place: row.place,
    thread: threadOf(row, now),
  }))
}

/** How far the team's board has got: the number of its newest entry or change. */
export function boardVersion(state: CloudState, team: string): number {
  const newest = state.prepare(
    `SELECT max(coalesce((SELECT max(seq) FROM entries WHERE team = @team), 0),
                coalesce((SELECT max(seq) FROM board_changes WHERE team = @team), 0))`,
  )
  return newest.pluck().get({ team }) as number
}

/** Numbers a change of what was written before. `clock` tells that the thread itself ends at another time. */
export function noteChange(state: CloudState, team: string, tk: string, clock: boolean): number {
  const seq = boardVersion(state, team) + 1
  state
    .prepare('INSERT INTO board_changes (team, seq, tk, clock) VALUES (?, ?, ?, ?)')
    .run(team, seq, tk, Number(clock))
  return seq
}

/** The threads that got another end after one batch and up to another, each once. */
export function clocksSince(
  state: CloudState,
  team: string,
  since: number,
  upTo: number,
  now: number,
): { thread: Thread; seq: number }[] {
  const rows = state.prepare(
    `SELECT threads.*, max(seq) AS seq FROM board_changes JOIN threads USING (team, tk)
     WHERE team = ? AND clock = 1 AND seq > ? AND seq <= ? GROUP BY tk ORDER BY seq`,
  )
  return (rows.all(team, since, upTo) as { seq: number }[]).map(row => ({ thread: threadOf(row, now), seq: row.seq }))
}

function threadOf(row: unknown, now: number): Thread {
  const { tk, level, key, label, meta, pinned } = row as Record<string, string | null>
  const about = JSON.parse(meta!) as ThreadMeta
  return {
    tk: tk!,
    level: level as Level,
    key: key!,
    ...(label !== null && label !== undefined && { label }),
    meta: about,
    pinned: JSON.parse(pinned!) as string[],
    hidden: about.hidden === true || (about.expires ?? Number.POSITIVE_INFINITY) <= now,
  }
}

export type Author = {
  kind: 'person' | 'agent'
  name: string
  client?: string
  session?: string
  model?: string
  number?: number
  /** Whose agent it is. */
  of?: string
}

export type Entry = {
  id: string
  seq: number
  at: number
  text: string
  author: Author
  branch: { id: string; name: string }
  save?: { signature: string; number: number | null }
  replyTo?: string
  /** Of a person's: whether the asker wrote it, at whichever computer. */
  mine?: boolean
  pinned?: true
  hidden?: true
  expires?: number
}

export type Written = Omit<Entry, 'id' | 'seq' | 'mine' | 'pinned' | 'hidden'> & {
  /** Who may change it later; never told. */
  account: string
}
export type Posted = { thread: Thread; entry: Entry }
type Page = { before: number; limit: number; hidden: boolean; now: number }
type ThreadPage = Page & {
  asker: string
  /** Only the pinned ones. */
  pinned?: boolean
}

const SHOWN = '(@hidden = 1 OR (entries.hidden = 0 AND coalesce(entries.expires, @now + 1) > @now))'

/** A page of a thread, newest entries, told oldest first. */
export function entriesOf(state: CloudState, team: string, thread: Thread, page: ThreadPage): Entry[] {
  if (thread.hidden && !page.hidden) return []
  const { asker, pinned, ...asked } = page
  const only = pinned ? 'AND id IN (SELECT value FROM json_each(@ids))' : ''
  const rows = state.prepare(
    `SELECT entry, hidden, expires FROM entries WHERE team = @team AND tk = @tk AND seq < @before AND ${SHOWN} ${only}
     ORDER BY seq DESC LIMIT @limit`,
  )
  const ids = pinned && { ids: JSON.stringify(thread.pinned) }
  const found = rows.all({ team, tk: thread.tk, ...asked, ...ids, hidden: Number(page.hidden) })
  return found.map(row => entryOf(row, thread, asker)).reverse()
}

/** What was written on the whole board after one batch and up to another, oldest first. */
export function entriesSince(
  state: CloudState,
  team: string,
  between: { since: number; upTo: number; limit: number; now: number },
): Posted[] {
  const rows = state.prepare(
    `SELECT threads.*, entry, entries.hidden, entries.expires FROM entries JOIN threads USING (team, tk)
     WHERE team = @team AND seq > @since AND seq <= @upTo AND ${SHOWN} ORDER BY seq LIMIT @limit`,
  )
  return rows.all({ team, ...between, hidden: 0 }).map(row => posted(row, between.now))
}

/**
 * A page of what one author wrote on the whole board. An agent's name without its session's ending stands for all its
 * sessions; "#554" and "Ovrin#554" name a session by its number.
 */
export function entriesBy(state: CloudState, team: string, name: string, page: Page): Posted[] {
  const [, of, number] = /^(.*)#(\d{1,9})$/.exec(name) ?? []
  const author = (field: string) => `json_extract(entry, '$.author.${field}')`
  const named =
    number === undefined
      ? `(lower(${author('name')}) = lower(@name) OR (${author('kind')} = 'agent'
         AND lower(${author('name')}) GLOB '*-[0-9a-f][0-9a-f][0-9a-f]'
         AND lower(substr(${author('name')}, 1, length(${author('name')}) - 4)) = lower(@name)))`
      : `(${author('number')} = @number AND (@of = '' OR lower(${author('of')}) = lower(@of)))`
  const rows = state.prepare(
    `SELECT threads.*, entry, entries.hidden, entries.expires FROM entries JOIN threads USING (team, tk)
     WHERE team = @team AND seq < @before AND ${named} AND ${SHOWN} ORDER BY seq DESC LIMIT @limit`,
  )
  const asked = number === undefined ? { name } : { number: Number(number), of: of!.trim() }
  const found = rows.all({ team, ...page, ...asked, hidden: Number(page.hidden) })
  return found.map(row => posted(row, page.now)).reverse()
}

export function entryIn(state: CloudState, team: string, thread: Thread, id: string): (Entry & Written) | undefined {
  const row = state
    .prepare('SELECT entry, hidden, expires FROM entries WHERE team = ? AND tk = ? AND id = ?')
    .get(team, thread.tk, id)
  if (!row) return undefined
  const { account } = JSON.parse((row as { entry: string }).entry) as Written
  return { ...entryOf(row, thread), account }
}

/** Whether somebody else than this account wrote what a thread shows. */
export function holdsOthers(state: CloudState, team: string, thread: Thread, account: string): boolean {
  const others =
    "SELECT 1 FROM entries WHERE team = ? AND tk = ? AND hidden = 0 AND json_extract(entry, '$.account') <> ?"
  return state.prepare(others).get(team, thread.tk, account) !== undefined
}

/** Keeps an entry, and its thread with it. */
export function writeEntry(state: CloudState, team: string, thread: Thread, written: Written): Entry {
  keepThread(state, team, thread)
  const { expires = null, ...said } = written
  const entry = { id: newId(), seq: boardVersion(state, team) + 1, ...said }
  state
    .prepare('INSERT INTO entries (team, seq, tk, id, entry, expires) VALUES (?, ?, ?, ?, ?, ?)')
    .run(team, entry.seq, thread.tk, entry.id, JSON.stringify(entry), expires)
  const { account: _, ...told } = entryIn(state, team, thread, entry.id)!
  return told
}

export function setEntryHidden(state: CloudState, id: string, hidden: boolean): void {
  state.prepare('UPDATE entries SET hidden = ? WHERE id = ?').run(Number(hidden), id)
}

export function setEntryEnd(state: CloudState, id: string, expires: number | null): void {
  state.prepare('UPDATE entries SET expires = ? WHERE id = ?').run(expires, id)
}

export function eraseEntry(state: CloudState, id: string): void {
  state.prepare('DELETE FROM entries WHERE id = ?').run(id)
}

export function hideAllEntries(state: CloudState, team: string, tk: string): void {
  state.prepare('UPDATE entries SET hidden = 1 WHERE team = ? AND tk = ?').run(team, tk)
}

function posted(row: unknown, now: number): Posted {
  const thread = threadOf(row, now)
  return { thread, entry: entryOf(row, thread) }
}

function entryOf(row: unknown, thread: Thread, asker?: string): Entry {
  const { entry, hidden, expires } = row as { entry: string; hidden: number; expires: number | null }
  const { account, ...said } = JSON.parse(entry) as Entry & Written
  return {
    ...said,
    ...(asker !== undefined && said.author.kind === 'person' && { mine: account === asker }),
    ...(thread.pinned.includes(said.id) && { pinned: true }),
    ...(hidden === 1 && { hidden: true }),
    ...(expires !== null && { expires }),
  }
}
