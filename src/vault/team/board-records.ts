import { asFields, recordsWith, words } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { byText } from '../../base/texts.ts'

/** The most pinned entries of a thread. */
export const THREAD_PINS = 3

/** A thread as the team's board gives it. */
export type BoardThread = {
  /** Its key on the board. */
  tk: string
  level: 'team' | 'project' | 'folder' | 'file' | 'branch'
  /** The repository id, for a folder or file followed by a colon and its path. */
  key: string
  /** A folder's or file's path as people read it. */
  label?: string
  meta?: { title?: string; hidden?: boolean; expires?: number }
  /** Ids of its pinned entries, newest first. */
  pinned?: string[]
  /** Hidden, or past its end. */
  hidden?: boolean
}

export type EntryAuthor = {
  kind: 'agent' | 'person'
  name?: string
  client?: string
  session?: string
  model?: string
  /** The agent's number on the board, and whose agent it is. */
  number?: number
  of?: string
}

export type ThreadEntry = {
  id: string
  seq: number
  at: number
  n?: number
  text: string
  author: EntryAuthor
  branch?: { id: string; name: string }
  /** The save the writer was at. */
  save?: { signature: string; number: number | null }
  replyTo?: string
  /** Whether the asker wrote it, at whichever computer. The board's bell, which all hear, does not say. */
  mine?: boolean
  pinned?: true
  hidden?: boolean
  expires?: number
  /** Said on this computer only: it was written at a save that this copy lacks. */
  notHere?: string
  /** Said on this computer only: the operation under which this computer sent it. */
  sentAs?: string
}

/** An entry with its thread, as lists over the whole board give them. */
export type PostedEntry = { thread: BoardThread; entry: ThreadEntry }

/** The threads in a list of the board's. What is none is left out, so that it hides no other. */
export function threadsIn(list: unknown): BoardThread[] {
  return recordsWith<BoardThread>(list, 'level', 'key')
}

/** The same of entries. Their author may be gone. */
export function entriesIn(list: unknown): ThreadEntry[] {
  return recordsWith<ThreadEntry>(list, 'id').map(entry => ({
    ...entry,
    text: words(entry.text) ?? '',
    author: asFields(entry.author) as EntryAuthor,
  }))
}

export function postsIn(list: unknown): PostedEntry[] {
  return recordsWith<PostedEntry>(list).flatMap(posted => {
    const [[thread], [entry]] = [threadsIn([posted.thread]), entriesIn([posted.entry])]
    return thread && entry ? [{ thread, entry }] : []
  })
}

export function threadOrder(a: ThreadEntry, b: ThreadEntry): number {
  return a.at - b.at || a.seq - b.seq || (a.n ?? 0) - (b.n ?? 0) || byText(a.id, b.id)
}

/** How far on the board some entries go. What was written off the net comes late, and keeps its time. */
export function lastOf(entries: readonly ThreadEntry[]): number {
  return Math.max(0, ...entries.map(({ seq }) => seq || 0))
}

/** Whether an entry is not to be shown any more. */
export function threadEntryGone({ hidden, expires }: ThreadEntry): boolean {
  return hidden === true || isPast(expires)
}

export function isPast(expires: unknown, now = Date.now()): boolean {
  return typeof expires === 'number' && expires <= now
}

/** Whether a thread is the project's own, or on one of its folders or files. */
export function threadOfProject({ level, key }: BoardThread, repository: string): boolean {
  if (level === 'project') return key === repository
  return (level === 'folder' || level === 'file') && key.startsWith(`${repository}:`)
}

/** The same, or the team's thread, which is everybody's. */
export function boardConcerns(thread: BoardThread, repository: string): boolean {
  return thread.level === 'team' || threadOfProject(thread, repository)
}

/** A thread as it may be shown: what others wrote is plain text. Its keys stay, as the board knows it by them. */
export function plainThread(thread: BoardThread): BoardThread {
  return { ...plainDeep(thread), tk: thread.tk, key: thread.key }
}

export function plainPosted({ thread, entry }: PostedEntry): PostedEntry {
  return { thread: plainThread(thread), entry: plainDeep(entry) }
}
