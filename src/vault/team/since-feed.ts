import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { branchIdOf } from '../history/position.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import { projectRootOf } from '../projects/project-root-of.ts'
import { type NewsOrder, orderFirst, parseNewsFirst } from './news-order.ts'
import { type PresenceMachine, projectPresence } from './presence.ts'
import { markNotHere } from './save-not-here.ts'
import { type Anchor, cursorAfterSwitch, sinceAnchor } from './since-anchor.ts'
import { type SinceAnswer, sinceOf } from './since-answer.ts'
import { decodeCursor } from './since-cursor.ts'
import { type Preferred, sinceReader, unsavedPaths } from './since-reader.ts'

const NOT_HOSTED = 'since reads a hosted project: push it first (`quarn push`)'
const PATHS_FIRST = 200

type SinceOptions = {
  /** The cursor of an earlier answer; without one the news start where this copy last met the vault. */
  cursor?: string | undefined
  /** Only what concerns the copy's unsaved files. */
  mine?: boolean | undefined
  /** What the team's posts are to begin with, as people type it. */
  first?: string | undefined
  /** All of the team's posts, however many parts the board tells them in; else `more` says that some are left. */
  whole?: true
}

export type ProjectNews = SinceAnswer & {
  /** Other computers with agents at work in the project. */
  working?: PresenceMachine[]
  first?: NewsOrder
}

/** What moved on the vault for a project's branch, safe to show. */
export async function projectSince(folder: string, options: SinceOptions = {}): Promise<ProjectNews | Refused> {
  return plainDeep(await projectSinceRaw(folder, options))
}

async function projectSinceRaw(folder: string, options: SinceOptions = {}): Promise<ProjectNews | Refused> {
  if (options.first === undefined) return newsOf(folder, options)
  const order = parseNewsFirst(options.first)
  if (order.error !== undefined) return refused(order.error)
  const { first } = order
  const root = projectRootOf(folder) ?? folder
  const editing = first.includes('editing') ? await unsavedPaths(root) : []
  const branch = await branchIdOf(root)
  const news = await newsOf(folder, options, {
    authors: first.filter(criterion => criterion.startsWith('author:')).map(text => text.slice('author:'.length)),
    branch: first.includes('branch') ? branch : null,
    paths: editing.slice(0, PATHS_FIRST),
  })
  if (!news.ok) return news
  const entries = orderFirst(news.threads.entries, first, { editing, branch })
  return { ...news, threads: { ...news.threads, entries }, first }
}

async function newsOf(
  folder: string,
  { cursor, mine, whole }: SinceOptions,
  prefer?: Preferred,
): Promise<ProjectNews | Refused> {
  const project = tagsRoot(folder, NOT_HOSTED)
  if (!project.ok) return project
  const from = cursor === undefined ? await sinceAnchor(project) : await cursorGiven(project, cursor)
  if (!from.ok) return from
  try {
    const reader = sinceReader(project, from.cursor.branch, { prefer, whole, page: from.page })
    const answer = await sinceOf(reader, from.cursor, { mine: mine === true })
    const working = await workingElsewhere(project)
    const threads = { ...answer.threads, entries: await markedEntries(project, answer) }
    return { ...answer, threads, ...(working.length > 0 && { working }) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

async function cursorGiven(project: HostedProject, text: string): Promise<Anchor | Refused> {
  const cursor = decodeCursor(text)
  if (cursor) return { ok: true, cursor: await cursorAfterSwitch(project, cursor) }
  return refused('that is not a cursor from `quarn since`: pass back the one an answer printed')
}

/** The entries, with those marked that were written at a save which this copy lacks. */
async function markedEntries({ root }: HostedProject, { threads }: SinceAnswer): Promise<typeof threads.entries> {
  const marked = await markNotHere(
    root,
    threads.entries.map(({ entry }) => entry),
  )
  return threads.entries.map(({ thread }, index) => ({ thread, entry: marked[index]! }))
}

async function workingElsewhere({ root }: HostedProject): Promise<PresenceMachine[]> {
  const presence = await projectPresence(root).catch(() => null)
  return presence?.ok ? presence.machines.filter(({ mine }) => !mine) : []
}
