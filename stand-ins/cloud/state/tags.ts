import type { TagGroup } from './change-tags.ts'
import type { CloudState } from './cloud-state.ts'

/** A tagged file, folder or save, or the colour of a word, as clients keep it. */
export type TagValue = { k: string; key: string; path?: string; tags: string[]; parented?: TagGroup[] }
export type TagRow = [key: string, value: TagValue | null]

/**
 * The tags of a project are the list of their changes: the last value of each key is what holds, and any client can be
 * brought up to date from the version that it has.
 */
export function tagVersion(state: CloudState, project: string): number {
  return state.prepare('SELECT coalesce(max(version), 0) FROM tags WHERE project = ?').pluck().get(project) as number
}

export function tagValue(state: CloudState, project: string, key: string): TagValue | null {
  const value = state
    .prepare('SELECT value FROM tags WHERE project = ? AND key = ? ORDER BY row DESC LIMIT 1')
    .pluck()
    .get(project, key) as string | null | undefined
  return value ? (JSON.parse(value) as TagValue) : null
}

/** Keeps changed values as one more version, and answers it. */
export function putTags(state: CloudState, project: string, rows: TagRow[]): number {
  const version = tagVersion(state, project) + 1
  const put = state.prepare('INSERT INTO tags (project, version, key, value) VALUES (?, ?, ?, ?)')
  for (const [key, value] of rows) put.run(project, version, key, value && JSON.stringify(value))
  return version
}

export function tagsSince(state: CloudState, project: string, version: number): TagRow[] {
  return rows(
    state.prepare('SELECT key, value FROM tags WHERE project = ? AND version > ? ORDER BY row').all(project, version),
  )
}

/** Every value as it stood at a version. */
export function tagsAt(state: CloudState, project: string, version: number): TagValue[] {
  const last = state.prepare(
    `SELECT key, value FROM tags WHERE row IN
       (SELECT max(row) FROM tags WHERE project = ? AND version <= ? GROUP BY key)`,
  )
  return rows(last.all(project, version)).flatMap(([, value]) => value ?? [])
}

function rows(found: unknown[]): TagRow[] {
  return (found as { key: string; value: string | null }[]).map(({ key, value }) => {
    return [key, value === null ? null : (JSON.parse(value) as TagValue)]
  })
}
