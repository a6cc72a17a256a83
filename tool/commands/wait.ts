import type { Command } from 'commander'
import { threadWait, waitMs } from '../../src/vault/index.ts'
import type { ThreadTarget } from '../../src/vault/team/thread-target.ts'
import { advise, answer, refuseCall } from '../answer.ts'
import { entryLines } from '../posts.ts'
import { type Asked, inProjectAt, projectPaths } from '../project-named.ts'

type Options = { project?: true; for?: string }

export function wait(command: Command): void {
  command
    .usage('[project] [path] [options]')
    .argument('[words...]')
    .option('--project', "in the project's own thread")
    .option('--for <time>', 'for at most this long; 10m unless you say so')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn wait                    in the thread of your team\n  quarn wait notes.txt --for 1h',
    )
    .action((words: string[], { project, for: time }: Options) =>
      inProjectAt(words, async asked => {
        const [path, ...more] = projectPaths(asked, asked.rest)
        if (more.length > 0 || (path && project)) return refuseCall('one thread at a time')
        const isProject = project || path === '.'
        await waitForPosts(asked, isProject ? { project: true } : path === undefined ? {} : { path }, time)
      }),
    )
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
