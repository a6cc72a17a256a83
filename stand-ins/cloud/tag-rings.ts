import type { BranchMove } from '../store/vault-side.ts'
import type { Cloud } from './cloud-context.ts'
import { putTags, type TagRow, tagsSince, tagValue, tagVersion } from './state/tags.ts'

/** Tells a project's sockets what changed in its tags since a version. */
export function ringTags(cloud: Cloud, project: string, before: number): void {
  const seq = tagVersion(cloud.state, project)
  if (seq === before) return
  cloud.bells.ring(project, { kind: 'tags', prev: before, seq, changes: tagsSince(cloud.state, project, before) })
}

/** Tags belong to a file, not to its path: where main has moved a tagged file, its tags tell the new path. */
export function moveTaggedFiles(cloud: Cloud, { repository, branchName, before, head }: BranchMove): void {
  const version = tagVersion(cloud.state, repository)
  if (version === 0 || branchName !== 'main' || before === undefined) return
  const changes = cloud.vault.repository(repository)?.changes(before, head) ?? []
  const rows = changes.flatMap(({ action, id, path }): TagRow[] => {
    const value = action === 'move' ? tagValue(cloud.state, repository, `file/${id}`) : null
    return value && value.path !== path ? [[`file/${id}`, { ...value, path }]] : []
  })
  if (rows.length > 0) putTags(cloud.state, repository, rows)
  ringTags(cloud, repository, version)
}
