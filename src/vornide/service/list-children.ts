import { recordsWith, words } from '../../base/json-of.ts'
import { vornideSend } from './request-pipe.ts'

type IndexedChild = {
  name: string
  path: string
  size: number
  isDir: boolean
  modified?: number
  created?: number
}
export type ChildListing = { entries: IndexedChild[]; totalChildren: number }

/** What lies in a folder, from the search service's index. Throws the service's refusal. */
export async function vornideListChildren(
  path: string,
  sortBy?: string,
  offset?: number,
  limit?: number,
): Promise<ChildListing> {
  // What is undefined is not sent.
  const answer = await vornideSend({ cmd: 'listChildren', path, sortBy: words(sortBy), offset, limit })
  if (answer.error) throw new Error(String(answer.error))
  const entries = recordsWith<IndexedChild>(answer.children, 'name', 'path').map(child => ({
    name: child.name,
    path: child.path,
    size: child.size ?? 0,
    isDir: child.isDir ?? false,
    ...(child.modified ? { modified: child.modified } : {}),
    ...(child.created ? { created: child.created } : {}),
  }))
  return { entries, totalChildren: Number(answer.totalChildren) || 0 }
}
