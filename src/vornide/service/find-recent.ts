import { recordsWith } from '../../base/json-of.ts'
import { vornideSend } from './request-pipe.ts'

/** The files of a name that changed last, newest first; times are in seconds. None on any failure. */
export async function vornideFindRecent(query: string, limit = 20): Promise<{ path: string; modified: number }[]> {
  try {
    const answer = await vornideSend({ cmd: 'search', query, limit, sortBy: 'modified' })
    const rows = recordsWith<{ path: string; modified: number }>(answer.results ?? answer.files, 'path')
    return rows.map(({ path, modified }) => ({ path, modified }))
  } catch {
    return []
  }
}
