import { computed, effect, signal } from '@preact/signals'
import { type Claim, type Entry, type Thread, type Unsent, velloran } from '../bridge.ts'
import { present } from '../dates.ts'
import { nameOf } from '../paths.ts'
import { isMe, isMyPost, nameOfAuthor } from '../people-names.ts'
import { sayAloud } from '../read-aloud.ts'
import { action, messageOf } from './button-action.ts'
import { draft, writeDraft } from './drafts.ts'
import { inTurn, onceMore } from './in-turn.ts'
import { kept } from './kept.ts'
import { file, project, screen } from './place.ts'
import { current, ofProject } from './projects.ts'

/** Whether the panel stands beside the file. */
export const isTalkOpen = signal(false)

/** A thread with what this computer keeps of it; `isNew` until its posts are here. */
export type Talk = { thread: Thread; entries: Entry[]; isNew?: boolean }

/** A word on a file. Those of an AI agent are filed under its name; `ends` is when it goes by itself. */
export type Word = { word: string; under?: readonly string[]; ends?: number }

type Marked = Extract<Awaited<ReturnType<typeof velloran.vaultTagMarks>>, { ok: true }>['files'][number]

const wordsOn = ({ tags, parented = [] }: Pick<Marked, 'tags' | 'parented'>): Word[] => [
  ...tags.map(word => ({ word })),
  ...parented.flatMap(({ tags, parents: under, expires: ends }) =>
    tags.map(word => ({ word, under, ...(ends !== undefined && { ends }) })),
  ),
]

export const talks = signal<Talk[] | undefined>()
const held = signal<Claim[]>([])
/** Who wants which file to themselves. Nothing tells of the end that one has. */
export const claims = computed(() => held.value.filter(({ lapses }) => lapses > present()))
/** The AI agents that work in the project now, and whose they are. */
export const agents = signal<AtWork[]>([])
/** Before they are read. */
export const NO_TAGS: ReadonlyMap<string, Word[]> = new Map()
export const tags = signal(NO_TAGS)
export const tagsOn = (path: string): Word[] =>
  (tags.value.get(path) ?? []).filter(({ ends }) => ends === undefined || ends > present())
export const counts = signal<string[]>([])
/** What was said while the cloud did not answer: Velloran sends it by itself, some time after that is back. */
export const unsent = signal<readonly Unsent[]>([])
/** Why there is nothing to read. */
export const silent = signal<string | undefined>()
/** Somebody may be on the project and not on its team, whose talk it is. */
export const isShut = computed(() => /does not open its board/.test(silent.value ?? ''))

export const refreshTalk = onceMore(async () => {
  if (current.peek()?.vaultAt) await readTalk().catch(error => (silent.value = messageOf(error)))
  else forgetTalk()
})

/** Reads what the team says about the open project: first what is kept here, then what the board has. */
async function readTalk(): Promise<void> {
  await ofProject(
    at => velloran.vaultThreadsKept(at),
    kept => {
      if (!kept.ok) return
      unsent.value = kept.unsent
      // Nobody has said anything yet in those that were only looked at.
      if (talks.peek() === undefined) talks.value = ours(kept.threads.filter(({ entries }) => entries.length > 0))
    },
  )
  await ofProject(
    async at => {
      const before = tags.peek()
      const [kept, listed, claimed, marks, counted, there] = await Promise.all([
        velloran.vaultThreadsKept(at),
        velloran.vaultThreads(at),
        velloran.vaultClaims(at),
        velloran.vaultTagMarks(at),
        velloran.vaultTagCounts(at),
        velloran.vaultPresence(at),
      ])
      return { before, kept, listed, claimed, marks, counted, there }
    },
    ({ before, kept, listed, claimed, marks, counted, there }) => {
      const known = new Map(kept.ok ? kept.threads.map(one => [one.thread.tk, one.entries]) : [])
      if (listed.ok)
        talks.value = ours(
          listed.threads.map(thread => ({ thread, entries: known.get(thread.tk) ?? [], isNew: !known.has(thread.tk) })),
        )
      silent.value = listed.ok || talks.peek()?.length ? undefined : listed.error
      if (claimed.ok) held.value = [...claimed.claims]
      // What a cloud refused that did not answer is no news any more once it does.
      if (claimed.ok && wasAway) claim.forget()
      wasAway = !claimed.ok
      if (there.ok)
        agents.value = there.machines.flatMap(({ name, mine, sessions }) =>
          atWork(sessions, mine || isMe(name ?? '') ? 'you' : name),
        )
      // Those that somebody changed meanwhile are newer.
      if (marks.ok && tags.peek() === before)
        tags.value = new Map([...marks.files, ...marks.folders].map(one => [one.path, wordsOn(one)]))
      if (listed.ok) void refreshEntries()
      if (counted.ok) counts.value = counted.tags.map(({ tag }) => tag)
    },
  )
}

let wasAway = false

type Presence = Extract<Awaited<ReturnType<typeof velloran.vaultPresence>>, { ok: true }>
type Sessions = Presence['machines'][number]['sessions']
/** `on` is the file that it changed last. */
export type AtWork = { id: string; name: string | undefined; whose: string | undefined; on: string | undefined }

const atWork = (sessions: Sessions, whose: string | undefined): AtWork[] =>
  sessions
    .filter(({ status }) => status !== 'done')
    .map(({ session, name, editing }) => ({ id: session, name, whose, on: editing?.at(-1) }))

const READ_MOST = 30

/** The list of threads tells none of their posts. What others add to one that was read comes by itself. */
async function refreshEntries(): Promise<void> {
  const at = project.peek()!
  const isStill = () => at === project.peek()
  const wanted = (talks.peek() ?? []).filter(({ entries }) => screen.peek() === 'talk' || entries.length === 0)
  const read = wanted.slice(0, READ_MOST).map(({ thread }) =>
    inTurn(async () => {
      const answer = await velloran.vaultThreadRead(at, targetOf(pathOf(thread)), {})
      return answer.ok ? { thread, entries: answer.entries } : undefined
    }, isStill).catch(() => undefined),
  )
  const found = new Map((await Promise.all(read)).flatMap(one => (one ? [[one.thread.tk, one] as const] : [])))
  if (!isStill()) return
  talks.value = talks.peek()?.map(one => found.get(one.thread.tk) ?? one)
  // What was said before the window had it all is no news to read out.
  if (!readOutTo.has(told.peek())) readOutTo.set(told.peek(), newest.peek()?.at ?? 0)
}

function ours(all: readonly Talk[]): Talk[] {
  const repository = current.peek()?.repoId ?? ''
  return all.filter(({ thread }) => thread.key.startsWith(repository) && !thread.hidden && thread.level !== 'branch')
}

/** The path that a thread is about; nothing for the whole project. */
export function pathOf({ level, key }: Thread): string | undefined {
  return level === 'file' || level === 'folder' ? key.slice(key.indexOf(':') + 1) : undefined
}

/** What this computer keeps of what was said about a file or the project. */
export const keptOn = (path: string | undefined): Entry[] =>
  talks.value?.find(({ thread }) => pathOf(thread) === path)?.entries ?? []

/** What was said last about a file or the project, so many pages of it. */
export async function postsOn(path: string | undefined, pages: number) {
  const at = project.peek()!
  let read = await velloran.vaultThreadRead(at, targetOf(path), {})
  for (let page = 1; page < pages && read.ok && read.before; page++) {
    const older = await velloran.vaultThreadRead(at, targetOf(path), { before: read.before })
    if (!older.ok) break
    // Each page begins anew with what is pinned, which has its own place in the older ones.
    const known = new Set(older.entries.map(({ id }) => id))
    read = { ...older, entries: [...older.entries, ...read.entries.filter(({ id }) => !known.has(id))] }
  }
  return read
}

/** A thread by its path; the project's own without one. */
const targetOf = (path: string | undefined) => (path === undefined ? { project: true } : { path })

export const say = action(async (path: string | undefined, text: string) => {
  const at = project.peek()!
  const answer = await velloran.vaultThreadWrite(at, targetOf(path), text, {})
  if (answer.ok && 'queued' in answer && at === project.peek())
    unsent.value = [...unsent.peek(), { id: answer.id, text, ...(path !== undefined && { path }) }]
  void refreshTalk()
  return answer
})

/** What the person began to write about a file or the project is kept under this name. */
export const draftOn = (path: string | undefined) => `talk ${path ?? ''}`

/** A post that the cloud refused goes back to where it was written, before what was begun there since. */
export const rewrite = action(async ({ id, path, text }: Unsent) => {
  const at = project.peek()!
  const answer = await velloran.vaultThreadRemove(at, targetOf(path), id)
  if (!answer.ok) return answer
  const begun = draft(draftOn(path), at)
  // A page that was loaded anew before the cloud had answered still has the same words there.
  writeDraft(draftOn(path), begun && begun !== text ? `${text}\n\n${begun}` : text, at)
  await refreshTalk()
  return answer
})

export const claim = action(async (path: string, release: boolean) => {
  const answer = await velloran.vaultClaim(project.peek()!, path, release)
  await refreshTalk()
  return answer
})

// What is new is told by the board's own count: clocks differ, and what was written off the net comes late.

/** Of each project, and of each talk that stood open beside a file, up to where the person has come to see it. */
const heard = kept<Record<string, number>>('heard-to', {})

/** What somebody else said last in each talk of the open project. */
const lastHeard = computed(() =>
  (talks.value ?? []).map(({ thread, entries }) => {
    const last = entries.filter(entry => !isMyPost(entry)).toSorted((a, b) => b.seq - a.seq)[0]
    return { thread, last, at: last?.seq ?? 0 }
  }),
)
const newest = computed(() => lastHeard.value.toSorted((a, b) => b.at - a.at)[0])

/** The project, wherever its folder moves. */
const told = computed(() => current.value?.repoId ?? project.value ?? '')

/** Up to where each project's talk was read out. Others see the words come, or a mark beside "Talk". */
const readOutTo = new Map<string, number>()
effect(() => {
  const { thread, last, at } = newest.value ?? {}
  if (!thread || !last || at! <= (readOutTo.get(told.value) ?? Number.POSITIVE_INFINITY)) return
  readOutTo.set(told.value, at!)
  const path = pathOf(thread)
  sayAloud(`${nameOfAuthor(last)} said something about ${path ? nameOf(path) : 'the project'}.`)
})

const news = computed(() => {
  const since = heard.value[told.value] ?? 0
  return lastHeard.value.filter(({ thread, at }) => at > Math.max(since, heard.value[thread.tk] ?? 0))
})
export const isNews = computed(() => news.value.length > 0)

effect(() => {
  if (!isNews.value) return
  const beside = isTalkOpen.value && news.value.find(({ thread }) => pathOf(thread) === file.value)
  if (screen.value === 'talk') {
    heard.value = { ...heard.peek(), [told.peek()]: Math.max(...lastHeard.peek().map(({ at }) => at)) }
  } else if (beside) heard.value = { ...heard.peek(), [beside.thread.tk]: beside.at }
})

export function forgetTalk(): void {
  talks.value = undefined
  held.value = []
  agents.value = []
  tags.value = NO_TAGS
  counts.value = []
  silent.value = undefined
  unsent.value = []
}
