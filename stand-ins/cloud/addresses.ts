import type { Account } from './accounts.ts'
import type { Cloud } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import { bearer, byAccount, open, type Route } from './http/routes.ts'
import { accessOf, projectAt, REGIONS } from './projects.ts'
import { enterProject, projectRefusal } from './scoped-tokens.ts'
import { accountOfCredential } from './sign-in.ts'
import { badgeOf } from './teams.ts'

export const addresses: Route[] = [
  open('share', 'GET', '/r/:address', resolve),
  open('vault', 'GET', '/v1/repositories', findRepository),
  byAccount('api', 'POST', '/api/projects/intent', intent),
]

/** What an address, or a repository id, stands for. A private project of others reads as none. */
function resolve(cloud: Cloud, ask: Ask): Answer {
  const address = ask.params.address!.toLowerCase()
  if (!isAddress(address)) return refuse(400, 'bad', 'that does not look like a project address')
  const project = projectAt(cloud.state, address)
  const account = accountOfCredential(cloud.state, bearer(ask) ?? '')
  const access = project && account && accessOf(cloud.state, project, account)
  if (project && project.deletedAt !== null) {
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
  if (project.takenDown !== null) return refuse(403, 'taken_down', project.takenDown)
  const { id, address: slug, publicLink } = project
  return ok({ repository: id, slug, publicLink, manages: access?.manages ?? false })
}

export function isAddress(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]{0,62}$/.test(text)
}

/** An address is a name with a tail of its own: "notes" of "notes-4f7k2m9x0c1d". */
export function nameOfAddress(address: string): string {
  return address.replace(/-[0-9a-z]{12}$/, '') || address
}

/** Takes down which team, region and visibility the project soon created at an address gets. */
function intent(cloud: Cloud, ask: Ask, account: Account): Answer {
  const address = text(ask.body.name).toLowerCase()
  const team = text(ask.body.team) || undefined
  const region = text(ask.body.region) || undefined
  if (!isAddress(address)) return refuse(400, 'bad', 'that does not look like a project address')
  if (region !== undefined && !(REGIONS as readonly string[]).includes(region)) {
    return refuse(400, 'bad_region', `there is no region ${region}`)
  }
  const badge = team === undefined ? 'owner' : badgeOf(cloud.state, team, account.id)
  if (badge === undefined) return refuse(403, 'not_member', 'you are not on that team')
  if (badge === 'reader' || badge === 'visitor') {
    return refuse(403, 'badge_reads', 'your badge in that team only reads: an admin of the team can change it')
  }
  const publicLink = ask.body.publicLink === true
  if (publicLink && badge === 'editor') {
    return refuse(403, 'not_admin', "only the team's owner and admins give a project a public link")
  }
  const holder = projectAt(cloud.state, address)
  if (holder && holder.deletedAt !== null) {
    return refuse(
      409,
      'deleted',
      `the address ${address} belonged to a project that was deleted, and is not given out again`,
    )
  }
  if (holder && accessOf(cloud.state, holder, account).role !== 'write') {
    return refuse(409, 'taken', `the address ${address} belongs to another project`)
  }
  // A publish cut short asks again for the address that its project holds by now.
  if (holder) return ok({ region: holder.region })
  return ok({ region: keepIntent(cloud.state, address, account, { team, publicLink, region }).region })
}

/** Where a project is to live, said before the engine creates it. */
type Intent = { team: string; publicLink: boolean; region: string }

const HOME_REGION = 'weur'

function keepIntent(
  state: CloudState,
  address: string,
  account: Account,
  given: { team?: string | undefined; publicLink: boolean; region?: string | undefined },
): Intent {
  const intent = {
    team: given.team ?? account.ownTeam,
    publicLink: given.publicLink,
    region: given.region ?? HOME_REGION,
  }
  state
    .prepare(
      `INSERT OR REPLACE INTO intents (address, account, team, public_link, region, made)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(address, account.id, intent.team, Number(intent.publicLink), intent.region, Date.now())
  return intent
}

/**
 * The account's intent for an address, used up by this. Without one, or once the account may no longer write in the team
 * that it names, the project goes into the account's own.
 */
export function takeIntent(state: CloudState, address: string, account: Account): Intent {
  const row = state
    .prepare('DELETE FROM intents WHERE address = ? AND account = ? RETURNING team, public_link, region')
    .get(address, account.id) as { team: string; public_link: number; region: string } | undefined
  const badge = row && badgeOf(state, row.team, account.id)
  if (!row || badge === undefined || badge === 'reader' || badge === 'visitor')
    return { team: account.ownTeam, publicLink: false, region: HOME_REGION }
  return { team: row.team, publicLink: Boolean(row.public_link), region: row.region }
}

/** The repository at an address, told to who may open it. */
function findRepository(cloud: Cloud, ask: Ask): Answer {
  const address = ask.query.get('name')
  if (address === null) return refuse(400, 'bad_request', 'name an address')
  const entry = enterProject(cloud, { token: bearer(ask), address, purpose: 'read' })
  return entry.ok ? ok({ repository: { id: entry.project.id } }) : projectRefusal(entry.why)
}
