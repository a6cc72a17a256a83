/*
 * Reads and writes the posts of a team, a project or a path in it. The typed words and --on become
 * one target, at most one deed is let through, and work hands it to the matching vault call; with
 * no deed the thread is read. Posts that wait on this computer are sent before anything but a new
 * post, and after a new post that got through. Reading a thread and reading an author share pageOf
 * for their paging.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { localTime } from '../../src/base/times.ts'
import {
  projectThreads,
  threadBy,
  threadClock,
  threadDelete,
  threadPin,
  threadRead,
  threadRemove,
  threadWrite,
} from '../../src/vault/index.ts'
import { THREAD_PINS, type ThreadEntry } from '../../src/vault/team/board-records.ts'
import { saidName } from '../../src/vault/team/news-lines.ts'
import { othersPostsWait, postsNotSent, sendWaitingPosts } from '../../src/vault/team/outbox.ts'
import type { ThreadTarget } from '../../src/vault/team/thread-target.ts'
import { advise, answer, asItStood, refuseCall, shown } from '../answer.ts'
import { wholeNumber } from '../option-values.ts'
import { isKnown } from '../path-named.ts'
import { entryLines, postedLines, threadLine } from '../posts.ts'
import { type Asked, callFor, inProjectAt, projectPaths } from '../project-named.ts'
import { waitForPosts } from './wait.ts'

type Options = {
  project?: true
  on?: string
  by?: string
  list?: true
  message?: string
  reply?: string
  title?: string
  for?: string
  post?: string
  keep?: true
  end?: true
  pin?: string
  unpin?: string
  hide?: string
  delete?: true
  remove?: string
  wait?: string | true
  hidden?: true
  before?: string
  limit?: number
}

/** What is done in a thread; a command does one of these, and reads when it names none. */
const DEEDS = ['by', 'list', 'message', 'pin', 'unpin', 'hide', 'delete', 'remove', 'wait', 'keep', 'end'] as const

export function thread(command: Command): void {
  command
    .usage('[project] [path] [options]')
    .argument('[words...]')
    .option('--project', "the project's own thread")
    .option('--on <path>', 'the thread of this file or folder of the project')
    .option('-m, --message <text>', 'write a post')
    .option('--reply <id>', 'with -m: it answers this post')
    .option('--title <text>', 'with -m: the thread is called this from now on')
    .option('--for <time>', 'with -m: how long the post is shown; alone: how long the thread is')
    .option('--keep', 'the thread, or the post named by --post, is shown for good')
    .option('--end', 'it is not shown any more')
    .option('--post <id>', 'with --for, --keep or --end: this post, not the thread')
    .option('--pin <id>', 'keep a post at the head')
    .option('--unpin <id>', 'let it go from there')
    .option('--hide <id>', 'hide a post')
    .option('--remove <id>', 'erase a post for good')
    .option('--delete', 'delete the thread')
    .option('--wait [time]', 'until somebody else writes in it, for at most 10m')
    .option('--by <name>', 'what somebody wrote, in every thread')
    .option('--list', 'every thread of the team')
    .option('--hidden', 'hidden and ended posts, too')
    .option('--limit <n>', 'so many of the newest posts', wholeNumber)
    .option('--before <cursor>', 'the page before, as the last one names it')
    .addHelpText(
      'after',
      '\nEverything that a team writes so is its board.\n\nExamples:\n  quarn thread                              the thread of your team\n  quarn thread notes.txt -m "who is on this?"\n  quarn thread notes.txt --wait 5m',
    )
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        const target = targetOf(asked, options)
        // A string is the complaint about what was typed, not a target.
        if (typeof target === 'string') return refuseCall(target)
        // The options --for, --reply, --title and --post are not among the deeds, because they go
        // along with one; --for alone is dealt with in work. The test is for undefined, so an
        // empty message still counts as a deed.
        const deeds = DEEDS.filter(deed => options[deed] !== undefined)
        if (deeds.length > 1) return refuseCall(`one at a time: --${deeds.join(' or --')}?`)
        // A post takes those that wait along; whatever else is read should hold them.
        if (options.message === undefined) await sendWaiting(asked)
        await work(asked, target, options)
      }),
    )
}

/**
 * Gives the target, or a sentence that says why there is none. No path and no --project gives an
 * empty target, which is the thread of the team.
 */
function targetOf(asked: Asked, { project, on }: Options): ThreadTarget | string {
  // Words and --on are put in one list, so a path in each counts as two threads and is refused.
  // Only the words go through projectPaths; the value of --on is taken as typed.
  const paths = [...projectPaths(asked, asked.rest), ...(on === undefined ? [] : [on])]
  if (paths.length > 1) return 'one thread at a time; a post goes behind -m, in quotes'
  const [path] = paths
  if (path === undefined) return project ? { project } : {}
  if (project) return 'the thread of the project, or of a path in it?'
  // A dot as the path is the project itself and gets the same target as --project.
  return path === '.' ? { project: true } : { path }
}

async function work(asked: Asked, target: ThreadTarget, options: Options): Promise<void> {
  const { root } = asked
  const { by, message, pin, unpin, hide, remove } = options
  // An author is read across threads, so the target plays no part here.
  if (by !== undefined) return readAuthor(asked, by, options)
  if (options.list)
    return answer(await projectThreads(root), ({ threads }) =>
      threads.length > 0 ? threads.map(threadLine) : 'nobody has written anything yet',
    )
  // Has to stand before the clock: with -m, --for is the time of the new post, and only without it
  // that of the thread.
  if (message !== undefined) return write(asked, target, message, options)
  // A bare --wait arrives as true and is passed on as undefined, which leaves the time to
  // waitForPosts.
  if (options.wait !== undefined) return waitForPosts(asked, target, options.wait === true ? undefined : options.wait)
  if (options.keep || options.end || options.for !== undefined) return setClock(asked, target, options)
  if (pin !== undefined) {
    // A new pin can push out an older one; its id comes back as unpinned and is told, so that it
    // does not vanish unnoticed.
    return answer(await threadPin(root, target, pin, true), ({ unpinned }) => [
      'pinned',
      unpinned && `${shown(unpinned)} is pinned no more: a thread has at most ${THREAD_PINS} pins`,
    ])
  }
  if (unpin !== undefined) return answer(await threadPin(root, target, unpin, false), () => 'pinned no more')
  // The same call hides a post and deletes a thread, and the id alone makes the difference:
  // without the third argument this would delete the whole thread.
  if (hide !== undefined) return answer(await threadDelete(root, target, hide), () => 'hidden')
  if (options.delete) return answer(await threadDelete(root, target), () => 'the thread is deleted')
  if (remove !== undefined) return answer(await threadRemove(root, target, remove), ({ note }) => note)
  return read(asked, target, options)
}

async function read(asked: Asked, target: ThreadTarget, options: Options): Promise<void> {
  // Pins are moved to the head only on the newest page. With --before they stay in their place
  // among the older posts.
  const isPinned = ({ pinned }: ThreadEntry) => pinned && options.before === undefined
  // The two filters use the same test, one negated, so each entry is printed once, and both parts
  // keep the order in which the entries came.
  answer(await threadRead(asked.root, target, pageOf(options)), ({ thread, entries, before, offline }) => [
    thread.meta?.title && saidName(thread.meta.title),
    asItStood(offline),
    ...entryLines([...entries.filter(isPinned), ...entries.filter(entry => !isPinned(entry))], thread.pinned),
    entries.length === 0 ? emptyWords(thread.hidden) : undefined,
    before && `older ones: --before ${shown(before)}`,
  ])
  // A text in the place of the path is mostly meant as the post.
  const [text = ''] = asked.rest
  // Only text with a blank in it that names nothing on the disk gets the hint. A single word may
  // well be a path, so it is left alone.
  if (/\s/.test(text) && !existsSync(join(asked.root, text))) {
    advise(`  a post goes behind -m: ${callFor(asked, 'thread', '-m', shellWord(text))}`)
  }
}

/**
 * A missing flag counts as not ended, and the thread is then called unwritten.
 */
function emptyWords(hasEnded = false): string {
  return hasEnded
    ? 'this thread has ended: --hidden shows it, and -m "..." opens it again'
    : 'nobody has written in this thread yet: -m "..." does, and --list names the others'
}

async function readAuthor({ root }: Asked, name: string, options: Options): Promise<void> {
  // Posts, saves and claims are printed together; "nothing by" concerns the posts alone and can
  // stand above saves of the same person.
  answer(await threadBy(root, name, pageOf(options)), ({ by, number, entries, before, saves, claims, lastSeen }) => [
    ...postedLines(entries),
    entries.length === 0 ? `nothing by ${shown(by)}${number === undefined ? '' : ` #${number}`}` : undefined,
    before && `older ones: --before ${shown(before)}`,
    ...saves.map(save => `saved #${save.number}  ${shown(save.message)}`),
    ...claims.map(claim => `works on ${shown(claim.ticket)}`),
    lastSeen ? `last seen ${localTime(lastSeen.at)}` : undefined,
  ])
}

async function write(asked: Asked, target: ThreadTarget, message: string, options: Options): Promise<void> {
  const { reply, title, for: expires } = options
  // Only what was given goes along. An empty title or reply is dropped, while an empty --for is
  // passed on to threadWrite.
  const written = await threadWrite(asked.root, target, message, {
    ...(reply && { replyTo: reply }),
    ...(title && { title }),
    ...(expires !== undefined && { expires }),
  })
  answer(written, done => {
    // The key queued in the result tells a post that waits here from one that has an id on the
    // board.
    if (!('queued' in done)) return `posted  ${shown(done.id)}`
    return `the vault cannot be reached: the post waits on this computer and goes up with the next one (${done.waiting} waiting)`
  })
  // The post got through, so those waiting can go up now. After a queued one this would be a vain
  // try, as the vault was just out of reach.
  if (written.ok && !('queued' in written)) await sendWaiting(asked)
  const { path } = target
  // Checked after writing, since an unknown path does not stop the post; the threads of team and
  // project have no path and skip it.
  if (written.ok && path !== undefined && !(await isKnown(asked.root, path))) {
    advise(
      `nothing here is named ${shown(path)}: the post stands there all the same (a post of several words goes in quotes)`,
    )
  }
}

async function setClock({ root }: Asked, target: ThreadTarget, options: Options): Promise<void> {
  const { keep, end, post, for: expires = '' } = options
  // --keep goes before --end, and --end before --for. If the first two are missing, work has made
  // sure that --for was given, so the empty default is never sent as a time.
  const clock = keep ? { keep } : end ? { expire: end } : { expires }
  const what = post === undefined ? 'the thread' : 'the post'
  // Without an entry the clock is that of the whole thread; with --post it is that of the one
  // post.
  answer(await threadClock(root, target, clock, post === undefined ? {} : { entry: post }), () => {
    if (keep) return `${what} is shown for good`
    return end ? `${what} is not shown any more` : `${what} is shown for ${expires}`
  })
}

/** Sends the posts that wait on this computer, and tells of those that the board refused. */
async function sendWaiting({ root }: Asked): Promise<void> {
  const sent = await sendWaitingPosts(root)
  // There may be no result to tell of, and then only the posts of others are looked at.
  if (sent) advise(postsNotSent(sent))
  advise(await othersPostsWait(root))
}

function pageOf({ before, limit, hidden }: Options) {
  // A limit is compared with undefined, so a 0 would be passed on, not dropped as it would be by a
  // plain truth test.
  return { ...(before !== undefined && { before }), ...(limit !== undefined && { limit }), ...(hidden && { hidden }) }
}
