/*
 * Gathers a hosted project's tags and its threads from the team's board, then writes them as one
 * JSON file. Everything is read before anything is written, so a failed read leaves no partial
 * export. Each step passes its refusal straight up, and the counts returned at the end are taken
 * from the same data that went into the file.
 */
import { basename, dirname, join, resolve } from 'node:path'
import { asFields, asList, fieldsOf } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { answeredWords } from '../cloud/ask-cloud.ts'
import { boardFetch, threadError } from '../cloud/team-requests.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { insideProjectRefusal } from '../folders/folder-refusal.ts'
import { goneRefusal } from '../projects/gone-on-vault.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { type BoardThread, threadOfProject } from '../team/board-records.ts'
import { boardAt } from '../team/team-board.ts'
import { boardListAll } from '../team/thread-read.ts'

/**
 * Bounds the paging loop should the board keep announcing more; at 500 entries a page that is five
 * million entries.
 */
const MOST_PAGES = 10_000

type ProjectExported =
  { ok: true; file: string; tags: number; threads: number; entries: number; bytes: number } | Refused

/** A thread with all its entries, oldest first. */
type KeptThread = { thread: BoardThread; entries: unknown[] }

/** Writes a hosted project's tags and team-board threads into one JSON file beside the project, or at `out`. */
export async function projectExport(root: string, { out }: { out?: string } = {}): Promise<ProjectExported> {
  const project = tagsRoot(resolve(root), 'the export reads a hosted project: push it first (`quarn push`)')
  if (!project.ok) return project
  const { root: folder, id } = project
  const record = projectOf(projectsNow(), folder)
  // A folder without a record skips this question and goes on to the reads.
  const gone = record && (await goneRefusal(record))
  if (gone) return gone
  // One moment serves both the file name and exportedAt, so the two agree on the day, which is the
  // UTC one.
  const now = new Date().toISOString()
  const file = resolve(out ?? join(dirname(folder), `${basename(folder)}-memory-${now.slice(0, 10)}.json`))
  try {
    const read = await vaultGet(id, 'tags')
    if (read.status !== 200) return refused(answeredWords(read, 'reading the tags'))
    const tags = fieldsOf(read.text)
    const kept = await projectThreads(project)
    if (!kept.ok) return kept
    // Checked for the default place and for `out` alike, and before the write, since a file in the
    // folder would go out with the next save.
    const inside = insideProjectRefusal(folder, file, 'export')
    if (inside) return refused(inside)
    const { threads } = kept
    const memory = { v: 1, project: { id, name: basename(folder) }, exportedAt: now, tags, threads }
    // Encoded before it is measured: `bytes` counts UTF-8 bytes, where "é" is two, not characters.
    const text = Buffer.from(JSON.stringify(memory, null, 2))
    replaceFile(file, text)
    const entries = threads.reduce((sum, thread) => sum + thread.entries.length, 0)
    return { ok: true, file, tags: tagCount(tags), threads: threads.length, entries, bytes: text.length }
  } catch (error) {
    return refused((error as Error).message)
  }
}

async function projectThreads(project: HostedProject): Promise<{ ok: true; threads: KeptThread[] } | Refused> {
  const board = await boardAt(project)
  if (!board.ok) return board
  const listed = await boardListAll(board.team)
  if (!listed.ok) return listed
  const threads: KeptThread[] = []
  // The board lists the whole team's threads, so those of other projects and of the team itself
  // are dropped here.
  for (const thread of listed.threads.filter(one => threadOfProject(one, project.id))) {
    const read = await allEntries(board.team, thread)
    if (!read.ok) return read
    threads.push({ thread, entries: read.entries })
  }
  return { ok: true, threads }
}

/** Reads a thread from its newest page back to its first. */
async function allEntries(
  team: string,
  { level, key, label }: BoardThread,
): Promise<{ ok: true; entries: unknown[] } | Refused> {
  // Pages come in newest first while each page runs oldest first, so only the order of the pages
  // is turned at the end. With 505 entries the first page holds 5 to 504 and the second 0 to 4;
  // reversed and flattened they run 0 to 504.
  const pages: unknown[][] = []
  const query = new URLSearchParams({ level, key, hidden: '1', limit: '500' })
  while (pages.length < MOST_PAGES) {
    const answer = await boardFetch(team, { query })
    if (answer.status !== 200 || !answer.json) {
      return refused(`reading ${label || key}: ${threadError(answer)}`)
    }
    const { entries, more, before } = asFields(answer.json)
    pages.push(asList(entries))
    // Without `before` the next request would fetch the same page again, so both are needed to go
    // on.
    if (!more || !before) break
    query.set('before', String(before))
  }
  return { ok: true, entries: pages.reverse().flat() }
}

/** The words on every file and folder, those under parent words too. */
function tagCount({ files, folders }: Record<string, unknown>): number {
  // A word counts once for each entry that bears it: two on a file and one on a folder make 3, and
  // the same word on two files makes 2.
  const entries = [files, folders].flatMap(asList).map(asFields)
  const tagged = entries.flatMap(entry => [entry, ...asList(entry.parented).map(asFields)])
  return tagged.reduce((sum, { tags }) => sum + asList(tags).length, 0)
}
