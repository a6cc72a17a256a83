import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { presenceSessionOf, type ThreadAuthor } from '../../install/agent-names.ts'
import type { ThreadEntry } from './board-records.ts'

const THREADS_LANDED = 'velloran-threads-landed.json'
const THREADS_WRITTEN = 'velloran-threads-written.json'
const THREADS_LANDED_MAX = 500
const THREADS_WRITTEN_MAX = 200

/** Remembers under which operation this computer sent each of these entries. */
export function noteThreadsLanded(dir: string, landed: { op: string; id: string }[]): void {
  const pairs = landed.filter(({ id }) => id !== '')
  if (pairs.length === 0) return
  change(dir, THREADS_LANDED, THREADS_LANDED_MAX, memory => {
    for (const { op, id } of pairs) {
      memory.delete(id)
      memory.set(id, op)
    }
  })
}

/** The entries, with those that this computer sent marked by the operation under which it did. */
export function sentAsMarked(dir: string, entries: ThreadEntry[]): ThreadEntry[] {
  const landed = read(dir, THREADS_LANDED)
  return entries.map(entry => {
    const sentAs = landed.get(entry.id)
    return sentAs === undefined ? entry : { ...entry, sentAs }
  })
}

/** Remembers the last entry that somebody on this computer wrote in a thread, or was handed by a wait there. */
export function noteThreadWritten(dir: string, tk: string, id: string, author: ThreadAuthor): void {
  if (tk === '' || id === '') return
  const writing = writingOf(tk, author)
  change(dir, THREADS_WRITTEN, THREADS_WRITTEN_MAX, memory => {
    memory.delete(writing)
    memory.set(writing, id)
  })
}

export function lastWritten(dir: string, tk: string, author: ThreadAuthor): string | undefined {
  return read(dir, THREADS_WRITTEN).get(writingOf(tk, author))
}

/** Two agents of one person may talk to each other on one computer: each has a memory of its own. */
function writingOf(tk: string, author: ThreadAuthor): string {
  if (author.by === 'person') return tk
  return `${tk}/${presenceSessionOf(author.agent.client, author.agent.session ?? '')}`
}

function read(dir: string, name: string): Map<string, string> {
  const pairs = Object.entries(readFields(join(dir, name)))
  return new Map(pairs.filter((pair): pair is [string, string] => typeof pair[1] === 'string'))
}

/** Changes one of the two memories, of which the oldest pairs go. What cannot be written is not remembered. */
function change(dir: string, name: string, most: number, work: (memory: Map<string, string>) => void): void {
  const file = join(dir, name)
  try {
    mkdirSync(dir, { recursive: true })
    withFileLock(file, () => {
      const memory = read(dir, name)
      work(memory)
      writeJsonAtomic(file, Object.fromEntries([...memory].slice(-most)))
    })
  } catch {}
}
