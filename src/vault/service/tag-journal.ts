import type { BellMessage } from '../cloud/bell-connection.ts'

const SERVICE_JOURNAL_MAX = 2000

type TagChange = [path: string, state: unknown]
type TagsSince = { version: number; since: number; changes: TagChange[] }

/** The latest changes of a project's tags as its bell told them, for processes that know an earlier version. */
type TagJournal = {
  /** Takes a ring in; one that does not follow on what is known begins the journal anew. */
  add(ring: BellMessage): void
  /** Begins at a version of which all is known, unless the journal is already past it. */
  beginAt(version: number): void
  /** What changed after a version, or null when the journal does not know. */
  since(version: number): TagsSince | null
}

type Entry = { seq: number; prev: number; changes: TagChange[] }

export function tagJournal(): TagJournal {
  let base: number | undefined
  let entries: Entry[] = []
  const newest = () => entries.at(-1)?.seq ?? base

  function restart(version: number): void {
    base = version
    entries = []
  }

  return {
    add({ seq, prev, changes }) {
      const version = Number(seq)
      if (!Number.isInteger(version)) return
      const follows = newest() !== undefined && prev === newest()
      if (!follows || !Array.isArray(changes)) return restart(version)
      entries.push({ seq: version, prev: Number(prev), changes: changes as TagChange[] })
      if (entries.length > SERVICE_JOURNAL_MAX) base = entries.shift()!.seq
    },
    beginAt(version) {
      if (version >= (newest() ?? Number.NEGATIVE_INFINITY)) restart(version)
    },
    since(version) {
      const now = newest()
      if (base === undefined || now === undefined || version < base || version > now) return null
      const changes = entries.filter(({ prev }) => prev >= version).flatMap(entry => entry.changes)
      return { version: now, since: version, changes: [...new Map(changes)] }
    },
  }
}
