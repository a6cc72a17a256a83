import { saveCount } from '../history/position.ts'
import { savesHeld } from '../history/saves-here.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import { type BoardThread, type ThreadEntry, threadOfProject } from './board-records.ts'

/** The entries, with those marked that were written at a save which the copy lacks. */
export async function markNotHere(root: string, entries: ThreadEntry[]): Promise<ThreadEntry[]> {
  const signatures = entries.flatMap(({ save }) => (save?.signature ? [save.signature.toLowerCase()] : []))
  if (signatures.length === 0) return entries
  const held = await savesHeld(root, signatures).catch(() => new Set<string>())
  // A copy without any save lacks every one; that is no news.
  if (held.size === 0 && !(await saveCount(root).catch(() => null))) return entries
  return entries.map(entry => {
    const { save, branch } = entry
    if (!save?.signature || held.has(save.signature.toLowerCase())) return entry
    const at = save.number || save.signature.slice(0, 12)
    return {
      ...entry,
      notHere: `written at save ${at} on ${branch?.name ?? 'another branch'}, which this copy does not have: sync it to read what it is about`,
    }
  })
}

/** The same for the caller's project, when the thread is its own. */
export async function markedHere(
  project: HostedProject | null,
  thread: BoardThread,
  entries: ThreadEntry[],
): Promise<ThreadEntry[]> {
  return project && threadOfProject(thread, project.id) ? markNotHere(project.root, entries) : entries
}
