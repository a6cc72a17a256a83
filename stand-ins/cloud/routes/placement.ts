import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { isAddress } from '../state/address.ts'
import { keepIntent } from '../state/intents.ts'
import { accessOf, projectAt, REGIONS } from '../state/projects.ts'
import { badgeOf } from '../state/teams.ts'

export const placement: Route[] = [byAccount('api', 'POST', '/api/projects/intent', intent)]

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
