import type { Refused } from '../../base/refused.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { refreshProjectTags } from './project-tag-reads.ts'
import { tagIO } from './tag-link.ts'
import { type Drained, drainTagSpool } from './tag-outbox.ts'

/** Sends the changes of a project's tags that wait for the vault. */
export async function sendWaitingTags(folder: string): Promise<({ ok: true } & Drained) | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const drained = await drainTagSpool(tagIO(project.root, project.id))
  // The kept tags, which are read next, lack what was sent.
  if (drained.sent > 0) await refreshProjectTags(folder)
  return { ok: true, ...drained }
}
