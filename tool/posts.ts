import { plainText } from '../src/base/plain-text.ts'
import { localTime } from '../src/base/times.ts'
import type { BoardThread, PostedEntry, ThreadEntry } from '../src/vault/team/board-records.ts'
import { authorWords, saidName, threadCommand } from '../src/vault/team/news-lines.ts'
import { shown } from './answer.ts'
import { namingProject } from './name-project-in-advice.ts'

/** Posts as people read them: a line of ours with the id, and the text below it, set in from the edge. */
export function entryLines(entries: ThreadEntry[], pinned: string[] = []): string[] {
  return entries.flatMap(entry => [headOf(entry, pinned.includes(entry.id)), ...textOf(entry)])
}

/** The same for posts of several threads, each with the command that reads its thread. */
export function postedLines(posted: PostedEntry[]): string[] {
  return posted.flatMap(({ thread, entry }) => [`${headOf(entry, false)}  (${readerOf(thread)})`, ...textOf(entry)])
}

export function threadLine(thread: BoardThread): string {
  const { meta, hidden } = thread
  return [readerOf(thread), meta?.title && saidName(meta.title), hidden && '(hidden)'].filter(Boolean).join('  ')
}

/** The command that reads a thread, from wherever the person asked for this project. */
function readerOf(thread: BoardThread): string {
  return namingProject(`\`${threadCommand(thread)}\``).slice(1, -1)
}

function headOf(entry: ThreadEntry, isPinned: boolean): string {
  const notes = [
    entry.save?.number && `at #${entry.save.number}`,
    entry.replyTo && `answers ${shown(entry.replyTo)}`,
    isPinned && 'pinned',
    entry.hidden && 'hidden',
  ]
  const head = `${shown(entry.id)}  ${localTime(entry.at)}  ${authorWords(entry.author)}`
  return [head, ...notes.filter(Boolean)].join('  ')
}

/** Every line of the text is set in, so that none of them can pass for one of ours. */
function textOf({ text, notHere }: ThreadEntry): string[] {
  const lines = plainText(text).split(/[\n\v\f\u0085\u2028\u2029]/)
  return [...lines.map(line => `    ${line}`), ...(notHere ? [`  (${notHere})`] : [])]
}
