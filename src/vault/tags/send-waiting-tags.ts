import type { Refused } from '../../base/refused.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { tagIO } from './tag-link.ts'
import { type Drained, drainTagSpool } from './tag-spool.ts'

/** Sends the changes of a project's tags that wait for the vault. */
export async function sendWaitingTags(folder: string): Promise<({ ok: true } & Drained) | Refused> {
  const project = tagsRoot(folder)
  return project.ok ? { ok: true, ...(await drainTagSpool(tagIO(project.root, project.id))) } : project
}
