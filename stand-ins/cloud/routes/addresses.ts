/*
 * Turns a project's address into what a client needs to work with it: id, slug, whether it is
 * public, and whether the asker manages it. Signing in is optional; an account merely adds what
 * accessOf grants. The refusals run in a fixed order: malformed, deleted, unknown, taken down.
 */
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse } from '../http/answer.ts'
import { bearer, open, type Route } from '../http/routes.ts'
import { accountOfCredential } from '../state/accounts.ts'
import { isAddress } from '../state/address.ts'
import { accessOf, projectAt } from '../state/projects.ts'

export const addresses: Route[] = [open('share', 'GET', '/r/:address', resolve)]

/** What an address, or a repository id, stands for. A private project of others reads as none. */
function resolve(cloud: Cloud, ask: Ask): Answer {
  const address = ask.params.address!.toLowerCase()
  if (!isAddress(address)) return refuse(400, 'bad', 'that does not look like a project address')
  const project = projectAt(cloud.state, address)
  const account = accountOfCredential(cloud.state, bearer(ask) ?? '')
  const access = project && account && accessOf(cloud.state, project, account)
  if (project && project.deletedAt !== null) {
    // restoreUntil counts milliseconds and goes out as whole seconds, rounded down: 1700000000999
    // becomes 1700000000.
    const until = project.restoreUntil === null ? {} : { restore_until: Math.floor(project.restoreUntil / 1000) }
    return refuse(410, 'deleted', "that link's project was deleted", until)
  }
  if (!project || !(project.publicLink || access?.reads)) {
    // Whether there is a private one is not told.
    const message = account
      ? 'no project at that address'
      : 'nothing there is open to everybody: if the project is private, sign in first (`quarn auth login`)'
    return refuse(404, 'unknown', message)
  }
  // Asked after the visibility check, so the reason for a take-down reaches only those who could
  // open the project.
  if (project.takenDown !== null) return refuse(403, 'taken_down', project.takenDown)
  const { id, address: slug, publicLink } = project
  return ok({ repository: id, slug, publicLink, manages: access?.manages ?? false })
}
