import type { Account } from './accounts.ts'
import type { CloudState } from './cloud-state.ts'
import { badgeOf } from './teams.ts'

/** Where a project is to live, said before the engine creates it. */
type Intent = { team: string; publicLink: boolean; region: string }

const HOME_REGION = 'weur'

export function keepIntent(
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
