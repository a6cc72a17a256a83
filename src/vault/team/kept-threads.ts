import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { presenceSessionOf, type ThreadAuthor } from '../../install/agent-names.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { boardFetch } from '../cloud/team-requests.ts'
import {
  type BoardThread,
  entriesIn,
  isPast,
  THREAD_PINS,
  type ThreadEntry,
  threadOrder,
  threadsIn,
} from './board-records.ts'

export const KEPT_ENTRIES = 200
const TARGETS = 'targets.json'

/** The newest entries of a thread, as this computer last heard of them. */
type KeptThread = { v: 1; fetchedAt: number; thread: BoardThread; entries: ThreadEntry[] }

/** Keeps a thread's newest page under the name of the target that it was read for; `more` says that older ones follow. */
export function keepThread(
  dir: string,
  target: string,
  thread: BoardThread,
  entries: ThreadEntry[],
  more = false,
): void {
  try {
    mkdirSync(dir, { recursive: true })
    const kept = (more && readKept(keptFile(dir, thread.tk))?.entries) || []
    if (!writeKept(dir, thread, [...olderThan(entries, kept), ...entries])) return
    if (readTargets(dir)[target] === thread.tk) return
    const file = join(dir, TARGETS)
    withFileLock(file, () => writeJsonAtomic(file, { ...readTargets(dir), [target]: thread.tk }, { flush: false }))
  } catch {}
}

/** Of the kept entries those before a page, when it joins on to them without a gap. Pinned ones lead it at any age. */
function olderThan(page: ThreadEntry[], kept: ThreadEntry[]): ThreadEntry[] {
  const first = page.find(({ pinned }) => !pinned)
  if (!first || !kept.some(({ id }) => id === first.id)) return []
  const onPage = new Set(page.map(({ id }) => id))
  return kept.filter(({ id, seq }) => seq < first.seq && !onPage.has(id))
}

/** What was kept for a target, or null. */
export function keptThread(dir: string, target: string): KeptThread | null {
  const targets = readTargets(dir)
  const tk = Object.hasOwn(targets, target) ? targets[target] : undefined
  return typeof tk === 'string' ? readKept(keptFile(dir, tk)) : null
}

/** Every kept thread, by its key on the board. */
export function keptThreads(dir: string): Map<string, KeptThread> {
  const files = entriesOf(dir).filter(entry => entry.isFile() && /\.json$/.test(entry.name) && entry.name !== TARGETS)
  const kept = files.flatMap(({ name }) => readKept(join(dir, name)) ?? [])
  return new Map(kept.map(one => [one.thread.tk, one]))
}

const REREAD_MOST = 20

/** What a board's bell tells of its threads. */
export type ThreadRing = BellMessage & {
  threads?: string[]
  entries?: { tk: string; entry: ThreadEntry; ref?: { label?: string } }[]
  meta?: { tk: string; meta: NonNullable<BoardThread['meta']> }[]
  hides?: EntryChange[]
}
type EntryChange = { tk: string; id: string; pinned?: boolean; hidden?: true | null; expires?: number | null }

/** Brings the kept threads up to what the board's bell tells, and says how many changed. */
export async function applyThreadRing(dir: string, team: string, ring: ThreadRing): Promise<{ changed: number }> {
  const kept = keptThreads(dir)
  const { entries, meta, hides } = ring
  if (!entries && !meta && !hides) return { changed: await rereadKept(dir, team, kept, ring.threads ?? []) }
  if (kept.size === 0) return { changed: 0 }
  const changed = new Set<KeptThread>()
  const stale = new Set<string>()
  const change = (tk: string, work: (thread: KeptThread) => boolean) => {
    const thread = kept.get(tk)
    if (thread && work(thread)) changed.add(thread)
  }
  for (const { tk, entry, ref } of entries ?? [])
    for (const one of entriesIn([entry])) change(tk, thread => addEntry(thread, one, ref?.label))
  for (const one of meta ?? []) change(one.tk, thread => setMeta(thread, one.meta))
  for (const one of hides ?? []) {
    change(one.tk, thread => changePins(thread, one))
    change(one.tk, thread => changeEntry(thread, one))
    // An entry that is shown again has to be read, as it was not kept while it was hidden.
    const isShownAgain = one.hidden === null && !kept.get(one.tk)?.entries.some(({ id }) => id === one.id)
    if (isShownAgain) stale.add(one.tk)
  }
  const written = [...changed].filter(({ thread, entries }) => writeKept(dir, thread, entries)).length
  return { changed: written + (await rereadKept(dir, team, kept, [...stale])) }
}

/** Reads kept threads again from the board, and says how many. */
async function rereadKept(dir: string, team: string, kept: Map<string, KeptThread>, keys: string[]): Promise<number> {
  let read = 0
  for (const { thread } of keys.flatMap(tk => kept.get(tk) ?? []).slice(0, REREAD_MOST)) {
    const query = new URLSearchParams({ level: thread.level, key: thread.key })
    const answer = await boardFetch(team, { query }).catch(() => undefined)
    const said = asFields(answer?.json)
    const [found] = threadsIn([said.thread])
    if (answer?.status === 200 && found && writeKept(dir, found, entriesIn(said.entries))) read++
  }
  return read
}

function addEntry(kept: KeptThread, entry: ThreadEntry, label: string | undefined): boolean {
  if (kept.entries.some(({ id }) => id === entry.id)) return false
  kept.entries.push(entry)
  if (label) kept.thread.label = label
  return true
}

function setMeta({ thread }: KeptThread, meta: NonNullable<BoardThread['meta']>): boolean {
  thread.meta = { ...thread.meta, ...meta }
  thread.hidden = thread.meta.hidden === true || isPast(thread.meta.expires)
  return true
}

/** A pinned entry goes first, and the fourth pin falls off; a hidden entry loses its own. */
function changePins(kept: KeptThread, { id, pinned, hidden }: EntryChange): boolean {
  if (pinned === undefined && hidden !== true) return false
  const before = kept.thread.pinned ?? []
  const others = before.filter(one => one !== id)
  const after = !pinned ? others : before.includes(id) ? before : [id, ...others].slice(0, THREAD_PINS)
  if (pinned === undefined && after.length === before.length) return false
  kept.thread.pinned = after
  kept.entries = kept.entries.map(entry => {
    const { pinned: _, ...plain } = entry
    return after.includes(entry.id) ? { ...plain, pinned: true } : plain
  })
  return true
}

function changeEntry(kept: KeptThread, { id, hidden, expires }: EntryChange): boolean {
  const at = kept.entries.findIndex(entry => entry.id === id)
  if (at < 0 || (hidden !== true && expires === undefined)) return false
  const { expires: _, ...entry } = kept.entries[at]!
  if (hidden) kept.entries.splice(at, 1)
  else kept.entries[at] = typeof expires === 'number' ? { ...entry, expires } : entry
  return true
}

/** Replaces a thread's kept copy; false when it could not be written. */
function writeKept(dir: string, thread: BoardThread, entries: ThreadEntry[]): boolean {
  const newest = [...entries].sort(threadOrder).slice(-KEPT_ENTRIES)
  const kept: KeptThread = { v: 1, fetchedAt: Date.now(), thread, entries: newest }
  try {
    writeJsonAtomic(keptFile(dir, thread.tk), kept, { flush: false })
    return true
  } catch {
    return false
  }
}

function readKept(file: string): KeptThread | null {
  const kept = readFields(file)
  const valid = typeof asFields(kept.thread).tk === 'string' && Array.isArray(kept.entries)
  return valid ? (kept as KeptThread) : null
}

function readTargets(dir: string): Record<string, unknown> {
  return readFields(join(dir, TARGETS))
}

function keptFile(dir: string, tk: string): string {
  return join(dir, `${tk.replace(/[^A-Za-z0-9-]/g, '_')}.json`)
}

const THREADS_LANDED = 'velloran-threads-landed.json'
const THREADS_WRITTEN = 'velloran-threads-written.json'
const THREADS_LANDED_MAX = 500
const THREADS_WRITTEN_MAX = 200

/** Remembers under which operation this computer sent each of these entries. */
export function noteThreadsLanded(dir: string, landed: { op: string; id: string }[]): void {
  const pairs = landed.filter(({ id }) => id !== '')
  if (pairs.length === 0) return
  changeMemory(dir, THREADS_LANDED, THREADS_LANDED_MAX, memory => {
    for (const { op, id } of pairs) {
      memory.delete(id)
      memory.set(id, op)
    }
  })
}

/** The entries, with those that this computer sent marked by the operation under which it did. */
export function sentAsMarked(dir: string, entries: ThreadEntry[]): ThreadEntry[] {
  const landed = memoryIn(dir, THREADS_LANDED)
  return entries.map(entry => {
    const sentAs = landed.get(entry.id)
    return sentAs === undefined ? entry : { ...entry, sentAs }
  })
}

/**
 * Remembers how far on the board somebody on this computer has got in a thread: to what they wrote there last, or were
 * handed by a wait. The place stays when the post there is erased.
 */
export function noteHeardTo(dir: string, tk: string, seq: number, author: ThreadAuthor): void {
  if (tk === '' || !Number.isInteger(seq)) return
  const writing = writingOf(tk, author)
  changeMemory(dir, THREADS_WRITTEN, THREADS_WRITTEN_MAX, memory => {
    memory.delete(writing)
    memory.set(writing, String(seq))
  })
}

export function heardTo(dir: string, tk: string, author: ThreadAuthor): number | undefined {
  const seq = memoryIn(dir, THREADS_WRITTEN).get(writingOf(tk, author))
  return seq !== undefined && /^\d+$/.test(seq) ? Number(seq) : undefined
}

/** Two agents of one person may talk to each other on one computer: each has a memory of its own. */
function writingOf(tk: string, author: ThreadAuthor): string {
  if (author.by === 'person') return tk
  return `${tk}/${presenceSessionOf(author.agent.client, author.agent.session ?? '')}`
}

function memoryIn(dir: string, name: string): Map<string, string> {
  const pairs = Object.entries(readFields(join(dir, name)))
  return new Map(pairs.filter((pair): pair is [string, string] => typeof pair[1] === 'string'))
}

/** Changes one of the two memories, of which the oldest pairs go. What cannot be written is not remembered. */
function changeMemory(dir: string, name: string, most: number, work: (memory: Map<string, string>) => void): void {
  const file = join(dir, name)
  try {
    mkdirSync(dir, { recursive: true })
    withFileLock(file, () => {
      const memory = memoryIn(dir, name)
      work(memory)
      writeJsonAtomic(file, Object.fromEntries([...memory].slice(-most)))
    })
  } catch {}
}
