import { localTime } from '../src/base/local-time.ts'
import { plainText } from '../src/base/plain-text.ts'
import { threadWait, waitMs } from '../src/vault/index.ts'
import type { BoardThread, PostedEntry, ThreadEntry } from '../src/vault/team/board-records.ts'
import { authorWords, saidName, threadCommand } from '../src/vault/team/news-lines.ts'
import type { ThreadTarget } from '../src/vault/team/thread-target.ts'
import { advise, answer, refuseCall, shown } from './answer.ts'
import type { Asked } from './project-named.ts'

/** Posts as people read them: a line of ours with the id, and the text below it, set in from the edge. */
export function entryLines(entries: ThreadEntry[], pinned: string[] = []): string[] {
  return entries.flatMap(entry => [headOf(entry, pinned.includes(entry.id)), ...textOf(entry)])
}

/** The same for posts of several threads, each with the command that reads its thread. */
export function postedLines(posted: PostedEntry[]): string[] {
  return posted.flatMap(({ thread, entry }) => [
    `${headOf(entry, false)}  (${threadCommand(thread)})`,
    ...textOf(entry),
  ])
}

export function threadLine(thread: BoardThread): string {
  const { meta, hidden } = thread
  return [threadCommand(thread), meta?.title && saidName(meta.title), hidden && '(hidden)'].filter(Boolean).join('  ')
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

const USUAL_MS = 10 * 60_000

export const NO_WAIT_TIME = 'how long? A time from a second to a day, like 90s, 5m or 2h'

/** Waits until somebody else writes in a thread, and shows what they wrote. */
export async function waitForPosts({ root }: Asked, target: ThreadTarget, time: string | undefined): Promise<void> {
  const forMs = waitMs(time, USUAL_MS)
  if (forMs === null) return refuseCall(NO_WAIT_TIME)
  const waited = threadWait(root, target, { forMs })
  answer(await whileWaiting('what somebody else writes next shows here', waited), ({ entries, timedOut, offline }) => {
    if (offline) return 'the vault cannot be reached: whether somebody wrote is not known'
    return timedOut ? 'nobody else wrote in that time' : entryLines(entries)
  })
}

/** A refusal comes sooner, mostly. */
const REFUSED_MS = 1000

/** Tells a person what a command waits for, once it does: it may be silent for long. */
export async function whileWaiting<T>(words: string, work: Promise<T>): Promise<T> {
  const note = setTimeout(() => advise(`${words}; Ctrl+C ends it`), REFUSED_MS)
  try {
    return await work
  } finally {
    clearTimeout(note)
  }
}
