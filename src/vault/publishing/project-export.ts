import { basename, dirname, join, resolve } from 'node:path'
import { type Refused, refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { asFields, fieldsOf } from '../cloud/json-of.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { isPublished } from '../projects/projects-file.ts'
import { insideProjectRefusal } from './outside-project.ts'
import { type BoardThread, type TeamBoards, teamBoards } from './team-board.ts'

const MOST_PAGES = 10_000

export type ProjectExported =
  { ok: true; file: string; tags: number; threads: number; entries: number; bytes: number } | Refused

/** A thread with all its entries, oldest first. */
type KeptThread = { thread: BoardThread; entries: unknown[] }

/** Writes a hosted project's tags and team-board threads into one JSON file beside the project, or at `out`. */
export async function projectExport(root: string, { out }: { out?: string } = {}): Promise<ProjectExported> {
  const folder = resolve(root)
  const id = repoIdAt(folder)
  if (!id || !isPublished(folder)) {
    return refused('the export reads a hosted project: push it first (`quarn push`)')
  }
  const now = new Date().toISOString()
  const file = resolve(out ?? join(dirname(folder), `${basename(folder)}-memory-${now.slice(0, 10)}.json`))
  try {
    const read = await vaultGet(id, 'tags')
    if (read.status !== 200) {
      return refused(`the vault answered ${read.status} reading the tags: ${read.text.slice(0, 200)}`)
    }
    const tags = fieldsOf(read.text)
    const boards = teamBoards()
    const kept = boards ? await projectThreads(boards, { root: folder, id }) : { ok: true as const, threads: [] }
    if (!kept.ok) return kept
    const inside = insideProjectRefusal(folder, file, 'export')
    if (inside) return refused(inside)
    const { threads } = kept
    const memory = { v: 1, project: { id, name: basename(folder) }, exportedAt: now, tags, threads }
    const text = Buffer.from(JSON.stringify(memory, null, 2))
    replaceFile(file, text)
    const entries = threads.reduce((sum, thread) => sum + thread.entries.length, 0)
    return { ok: true, file, tags: tagCount(tags), threads: threads.length, entries, bytes: text.length }
  } catch (error) {
    return refused((error as Error).message)
  }
}

async function projectThreads(
  boards: TeamBoards,
  project: { root: string; id: string },
): Promise<{ ok: true; threads: KeptThread[] } | Refused> {
  const board = await boards.boardAt(project)
  if ('error' in board) return refused(board.error)
  const listed = await boards.boardListAll(board.team)
  if (!listed.ok) return listed
  const threads: KeptThread[] = []
  for (const thread of listed.threads.filter(one => isOfProject(one, project.id))) {
    const read = await allEntries(boards, board.team, thread)
    if (!read.ok) return read
    threads.push({ thread, entries: read.entries })
  }
  return { ok: true, threads }
}

function isOfProject({ level, key }: BoardThread, id: string): boolean {
  if (level === 'team') return false
  return level === 'project' ? key === id : key.startsWith(`${id}:`)
}

/** Reads a thread from its newest page back to its first. */
async function allEntries(
  boards: TeamBoards,
  team: string,
  { level, key, label }: BoardThread,
): Promise<{ ok: true; entries: unknown[] } | Refused> {
  const pages: unknown[][] = []
  const query = new URLSearchParams({ level, key, hidden: '1', limit: '500' })
  while (pages.length < MOST_PAGES) {
    const answer = await boards.boardFetch(team, { method: 'GET', query })
    if (answer.status !== 200 || !answer.json) {
      return refused(`reading ${label || key}: ${boards.threadError(answer)}`)
    }
    const { entries, more, before } = asFields(answer.json)
    pages.push(Array.isArray(entries) ? entries : [])
    if (!more || !before) break
    query.set('before', String(before))
  }
  return { ok: true, entries: pages.reverse().flat() }
}

/** The words on every file and folder, those under parent words too. */
function tagCount({ files, folders }: Record<string, unknown>): number {
  const entries = [files, folders].flatMap(list => (Array.isArray(list) ? list : [])).map(asFields)
  const tagged = entries.flatMap(entry => [
    entry,
    ...(Array.isArray(entry.parented) ? entry.parented.map(asFields) : []),
  ])
  return tagged.reduce((sum, { tags }) => sum + (Array.isArray(tags) ? tags.length : 0), 0)
}
