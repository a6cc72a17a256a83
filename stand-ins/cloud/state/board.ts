import { createHash } from 'node:crypto'
import { type CloudState, newId } from './cloud-state.ts'

export type Level = 'team' | 'project' | 'folder' | 'file'
/** What a thread is about: the team itself (an empty key), a project's id, or `<id>:<path>`. */
export type Place = { level: Level; key: string; label?: string }

export type Thread = Place & {
  tk: string
  meta: { title?: string; hidden?: boolean; expires?: number }
  pinned: string[]
  hidden: boolean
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
  branch?: { id: string; name: string }
  save?: { signature: string; number: number | null }
  replyTo?: string
  hidden?: true
  expires?: number
}

/** Kept copies know a thread by its `tk`, which it has before anybody wrote to it. */
export function threadAt(state: CloudState, team: string, place: Place, now: number): Thread {
  const tk = `${place.level}-${createHash('sha256').update(place.key).digest('hex').slice(0, 24)}`
  const row = state.prepare('SELECT * FROM threads WHERE team = ? AND tk = ?').get(team, tk)
  return row ? threadOf(row, now) : { tk, ...place, meta: {}, pinned: [], hidden: false }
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

/** A page of a thread, newest entries, told oldest first. */
export function entriesOf(
  state: CloudState,
  team: string,
  tk: string,
  page: { before: number; limit: number; hidden: boolean; now: number },
): Entry[] {
  const rows = state
    .prepare(
      `SELECT seq, entry FROM entries WHERE team = @team AND tk = @tk AND seq < @before
         AND (@hidden = 1 OR (hidden = 0 AND coalesce(expires, @now + 1) > @now))
       ORDER BY seq DESC LIMIT @limit`,
    )
    .all({ team, tk, ...page, hidden: Number(page.hidden) })
  return rows.map(entryOf).reverse()
}

/** How far the team's board has got: the number of its newest entry. */
export function boardVersion(state: CloudState, team: string): number {
  return state.prepare('SELECT coalesce(max(seq), 0) FROM entries WHERE team = ?').pluck().get(team) as number
}

export function entriesSince(
  state: CloudState,
  team: string,
  since: number,
  limit: number,
  now: number,
): { thread: Thread; entry: Entry }[] {
  const rows = state.prepare(
    `SELECT threads.*, entries.seq, entries.entry FROM entries JOIN threads USING (team, tk)
     WHERE team = @team AND seq > @since AND entries.hidden = 0 AND coalesce(expires, @now + 1) > @now
     ORDER BY seq LIMIT @limit`,
  )
  return rows.all({ team, since, limit, now }).map(row => ({ thread: threadOf(row, now), entry: entryOf(row) }))
}

/** Keeps an entry, and its thread when it is the first one there. */
export function writeEntry(
  state: CloudState,
  team: string,
  thread: Thread,
  written: Omit<Entry, 'id' | 'seq'>,
  title: string | undefined,
): Entry {
  const meta = title === undefined ? thread.meta : { ...thread.meta, title }
  state
    .prepare(
      `INSERT INTO threads (team, tk, level, key, label, meta) VALUES (@team, @tk, @level, @key, @label, @meta)
       ON CONFLICT (team, tk) DO UPDATE SET meta = @meta`,
    )
    .run({
      team,
      tk: thread.tk,
      level: thread.level,
      key: thread.key,
      label: thread.label ?? null,
      meta: JSON.stringify(meta),
    })
  const entry = { id: newId(), seq: boardVersion(state, team) + 1, ...written }
  state
    .prepare('INSERT INTO entries (team, seq, tk, id, entry, expires) VALUES (?, ?, ?, ?, ?, ?)')
    .run(team, entry.seq, thread.tk, entry.id, JSON.stringify(entry), entry.expires ?? null)
  return entry
}

/** The number of an agent's session on its team's board, given out at its first entry. */
export function agentNumber(state: CloudState, team: string, client: string, session: string): number {
  state
    .prepare(
      `INSERT OR IGNORE INTO agents (team, client, session, number)
       VALUES (@team, @client, @session, (SELECT coalesce(max(number), 0) + 1 FROM agents WHERE team = @team))`,
    )
    .run({ team, client, session })
  const known = state.prepare('SELECT number FROM agents WHERE team = ? AND client = ? AND session = ?')
  return known.pluck().get(team, client, session) as number
}

function threadOf(row: unknown, now: number): Thread {
  const { tk, level, key, label, meta, pinned } = row as Record<string, string | null>
  const about = JSON.parse(meta!) as Thread['meta']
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

function entryOf(row: unknown): Entry {
  return JSON.parse((row as { entry: string }).entry) as Entry
}
