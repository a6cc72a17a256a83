/*
 * Mints signed tokens for a whole account, a team's board or a project with the projects linked to
 * it. mint picks the kind from the request body, the specific function checks badge or access, and
 * minted builds the claims and signs them. For a project, linkedProjects first gathers what else
 * the token opens, so that its ids and scopes agree.
 */
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text, texts } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { accessOf, type Project, projectAt, projectById } from '../state/projects.ts'
import { badgeOf } from '../state/teams.ts'
import { signToken, type TokenScope } from '../state/tokens.ts'

export const tokenMinting: Route[] = [byAccount('hub', 'POST', '/token/scoped', mint)]

function mint(cloud: Cloud, ask: Ask, account: Account): Answer {
  const { repository, address, team, also } = ask.body
  // The first field that is a string decides: team before address, and address before repository.
  if (typeof team === 'string') return mintBoard(cloud, account, team)
  if (typeof address === 'string') return mintProject(cloud, account, projectAt(cloud.state, address.trim()), [], true)
  // A broken id must not open the whole account.
  if (typeof repository !== 'string') return refuse(400, 'bad_request', 'say what the token is for')
  // Only a repository that is sent and blank gives an account token; its scopes stay empty, as no
  // single project is listed.
  if (repository.trim() === '') return minted(cloud, account, { kind: 'account' }, [])
  return mintProject(cloud, account, projectById(cloud.state, text(repository).toLowerCase()), texts(also), false)
}

function mintBoard(cloud: Cloud, account: Account, team: string): Answer {
  const badge = badgeOf(cloud.state, team, account.id)
  if (badge === undefined || badge === 'visitor') {
    return refuse(
      403,
      'board_closed',
      "your badge on this project's team does not open its board (a visitor reads no posts)",
    )
  }
  return minted(cloud, account, { kind: 'board', board: team }, [], team)
}

function mintProject(
  cloud: Cloud,
  account: Account,
  project: Project | undefined,
  also: string[],
  byAddress: boolean,
): Answer {
  const refused = !project || project.deletedAt !== null || !accessOf(cloud.state, project, account).reads
  if (refused) return refuse(403, 'no_access', 'you have no access to this project, or it is not in the cloud')
  // Told only after the read check, so the reason for a takedown reaches only people who may read
  // the project.
  if (project.takenDown !== null) return refuse(403, 'taken_down', project.takenDown)
  const linked = linkedProjects(cloud, account, project, also)
  const scope: TokenScope = { kind: 'repository', repository: project.id, also: linked.map(({ id }) => id) }
  const found = { repository: project.id, slug: project.address, publicLink: project.publicLink }
  // When asked by address, the answer adds the project's id, slug and public link, which the
  // caller could not know from the id.
  return minted(cloud, account, scope, [project, ...linked], project.team, byAddress ? found : {})
}

/** The projects that a token opens beside its own: those asked for and those linked, as far as the person may read them. */
function linkedProjects(cloud: Cloud, account: Account, project: Project, also: string[]): Project[] {
  const seen = new Set([project.id])
  const open: Project[] = []
  const waiting = [...also, ...linksOf(cloud, project.id)]
  for (let id = waiting.shift(); id !== undefined; id = waiting.shift()) {
    const linked = projectById(cloud.state, id.toLowerCase())
    if (!linked || seen.has(linked.id)) continue
    // Marked before the checks, so a closed project is looked at once however many links lead to
    // it. Its own links are not followed: if A links B and B links C, a closed B also keeps C out,
    // unless C is reached another way.
    seen.add(linked.id)
    if (linked.deletedAt !== null || linked.takenDown !== null) continue
    if (!accessOf(cloud.state, linked, account).reads) continue
    open.push(linked)
    waiting.push(...linksOf(cloud, linked.id))
  }
  return open
}

function linksOf(cloud: Cloud, project: string): string[] {
  const saves = cloud.vault.repository(project)
  if (!saves) return []
  // Links count from the newest save of each branch that has one and is not deleted, not from main
  // alone.
  const newest = saves
    .branches()
    .flatMap(branch => (branch.latest === undefined || branch.deleted ? [] : [branch.latest]))
  return newest.flatMap(save => saves.links(save).map(link => link.project))
}

function minted(
  cloud: Cloud,
  account: Account,
  scope: TokenScope,
  projects: Project[],
  team?: string,
  more: Record<string, unknown> = {},
): Answer {
  const { tokenLifeS, tokensWithoutTeam } = cloud.switches
  // Both times are whole seconds: with iat 1000 and a tokenLifeS of 600, exp is 1600, which is
  // also the expiresAt told to the caller.
  const iat = Math.floor(now(cloud) / 1000)
  const exp = iat + tokenLifeS
  const scopes = Object.fromEntries(projects.map(project => [project.id, project.scope]))
  // The team claim is left out when the project has no team or the switch tokensWithoutTeam is on.
  const ofTeam = team === undefined || tokensWithoutTeam ? {} : { team }
  const token = signToken(cloud.state, { ...scope, sub: account.id, ...ofTeam, scopes, iat, exp })
  return ok({ token, expiresAt: exp, ...more })
}
