/*
 * Decides from a bearer token whether a request may use a team's board, and hands back either who
 * is asking or a ready refusal. The badge is read from the state on each call, so losing it closes
 * the board even while the token is not stale.
 */
import type { Cloud } from '../cloud-context.ts'
import { type Answer, refuse } from '../http/answer.ts'
import { projectRefusal } from '../http/routes.ts'
import { staleness, tokenHolder } from '../project-rights.ts'
import type { Account } from '../state/accounts.ts'
import { type Badge, badgeOf } from '../state/teams.ts'

export type OnBoard = { team: string; account: Account; badge: Badge }

/** Whether the holder of a board's token may read and write there. */
export function enterBoard(cloud: Cloud, bearer: string | undefined, team: string): OnBoard | Answer {
  const holder = tokenHolder(cloud, bearer)
  if (!holder.ok) return projectRefusal(holder.why)
  const { token, account } = holder
  const badge = badgeOf(cloud.state, team, account.id)
  // A token opens the one board it was made for, and a visitor's badge opens none.
  if (token.kind !== 'board' || token.board !== team || badge === undefined || badge === 'visitor') {
    return refuse(403, 'board_closed', 'your badge on this team does not open its board')
  }
  const stale = staleness(cloud, token)
  return stale ? projectRefusal(stale) : { team, account, badge }
}
