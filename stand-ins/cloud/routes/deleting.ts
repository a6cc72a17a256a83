/*
 * Marks a project's cloud copy as deleted, or takes the mark back while its restore window is
 * open. Both handlers go through ownedProject first, so neither touches a project whose team the
 * account does not own.
 */
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccountToken, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { accessOf, markDeleted, markRestored, type Project, projectById } from '../state/projects.ts'

export const deleting: Route[] = [
  byAccountToken('POST', '/usage/forget', forget),
  byAccountToken('POST', '/usage/restore', restore),
]

const RESTORABLE_MS = 30 * 24 * 60 * 60 * 1000

/** Deletes a project's cloud copy. Its history is kept until the restore window closes. */
function forget(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = ownedProject(cloud, ask, account)
  if (!found.ok) return found.answer
  const { project } = found
  if (project.deletedAt !== null) return refuse(404, 'not_found', 'this project was deleted already')
  // Capitals in the typed address do not matter, but a different address stops the deletion.
  if (text(ask.body.confirm).toLowerCase() !== project.address) {
    return refuse(400, 'not_confirmed', "the deletion is confirmed with the project's address")
  }
  // A null until means there is no way back: restore then answers 410. Otherwise the window closes
  // 30 days, or 2592000000 ms, from now.
  const until = cloud.switches.deletedForGood ? null : now(cloud) + RESTORABLE_MS
  markDeleted(cloud.state, project.id, now(cloud), until)
  cloud.bells.review()
  return ok(until === null ? {} : { restore_until: Math.floor(until / 1000) })
}

function restore(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = ownedProject(cloud, ask, account)
  if (!found.ok) return found.answer
  const { id, deletedAt, restoreUntil } = found.project
  // A project that is not deleted passes and is answered ok. The window's last millisecond still
  // counts, as the test is a strict less-than.
  if (deletedAt !== null && (restoreUntil === null || restoreUntil < now(cloud))) {
    return refuse(410, 'restore_closed', 'the time to restore this project has passed')
  }
  markRestored(cloud.state, id)
  return ok()
}

function ownedProject(
  cloud: Cloud,
  ask: Ask,
  account: Account,
): { ok: true; project: Project } | { ok: false; answer: Answer } {
  const project = projectById(cloud.state, text(ask.body.repository).toLowerCase())
  const access = project && accessOf(cloud.state, project, account)
  // An unreadable project gets the same 404 as a missing one, so a stranger does not learn that it
  // exists.
  if (!project || !access?.reads) return { ok: false, answer: refuse(404, 'not_found', 'no such project') }
  if (access.owns) return { ok: true, project }
  return { ok: false, answer: refuse(403, 'rung_too_low', 'only the owner of its team deletes and restores a project') }
}
