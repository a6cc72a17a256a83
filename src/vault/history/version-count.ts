import { runtime } from '../turns/runtime.ts'
import { readPosition } from './position.ts'

/** Renews the save number in the project's runtime record; nothing for a project without one. */
export async function refreshVersionCount(project: string): Promise<void> {
  if (!runtime.has(project)) return
  const position = await readPosition(project)
  const entry = runtime.get(project)
  if (position && entry) entry.versionCount = position.revisionNumber
}
