import type { Cloud } from '../cloud-context.ts'
import type { Project } from '../state/projects.ts'
import type { Run } from '../state/runs.ts'
import { secretHands } from '../state/secrets.ts'
import { badgeOf } from '../state/teams.ts'

/** Whether a machine leaves a run with others' doing in it alone until an owner or admin has looked at what it runs. */
export function needsApproval(cloud: Cloud, project: Project, run: Run, claimant?: string): boolean {
  return isOthers(cloud, project, run, [run.account, ...run.hands, ...secretAnswerers(cloud, project, run)], claimant)
}

/** The same once somebody may have done so: a secret that was set anew since is to be looked at again. */
export function waitsForApproval(cloud: Cloud, project: Project, run: Run, claimant?: string): boolean {
  if (run.approved === undefined) return needsApproval(cloud, project, run, claimant)
  return isOthers(cloud, project, run, secretAnswerers(cloud, project, run), claimant)
}

function isOthers(cloud: Cloud, { team }: Project, run: Run, hands: string[], claimant: string | undefined): boolean {
  const own = run.def.runsOn === 'maker' ? run.account : claimant
  const badges = hands.filter(hand => hand !== own).map(hand => badgeOf(cloud.state, team, hand))
  return badges.some(badge => badge !== 'owner' && badge !== 'admin')
}

/** By its value a secret can steer what the steps do. */
function secretAnswerers(cloud: Cloud, project: Project, run: Run): string[] {
  return secretHands(cloud.state, secretPlaces(project), run.def.needs.secrets).map(({ answers }) => answers)
}

/** Where a run's secrets come from, the project's own first. */
export function secretPlaces({ id, team }: Project): string[] {
  return [`project/${id}`, `team/${team}`]
}
