import { createHash } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'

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
  const tk = `${level}-${createHash('sha256').update(place.key).digest('hex').slice(0, 24)}`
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

export function threadOf(row: unknown, now: number): Thread {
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
