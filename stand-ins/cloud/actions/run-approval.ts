import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import type { Project } from '../projects.ts'
import type { Entered } from '../scoped-tokens.ts'
import { badgeOf } from '../teams.ts'
import { approveAction } from './definitions.ts'
import { currentRun, keepRun, type Run, type RunPlace, tellRun } from './runs.ts'
import { answerForSecrets, secretHands } from './secrets.ts'

/** Lets others' machines carry out a run that somebody without that right set off. */
export function approve(cloud: Cloud, ask: Ask, { project, saves, access, account }: Entered, place: RunPlace): Answer {
  const run = currentRun(cloud.state, project.id, place.action, place.branch)
  const save = text(ask.body.save).toLowerCase()
  if (!access.manages) return refuse(403, 'not_admin', "the team's owner and admins approve what others' machines run")
  if (run?.state !== 'offered') return refuse(409, 'nothing', 'no run of this action waits for approval')
  if (save !== '' && !run.save.startsWith(save)) {
    return refuse(409, 'moved_on', 'that save is not the one to be run any more: look at the newest')
  }
  const approved = { ...run, approved: { name: account.name, at: now(cloud) } }
  keepRun(cloud.state, approved)
  approveAction(cloud.state, saves, run, account.id)
  answerForSecrets(cloud.state, secretPlaces(project), run.def.needs.secrets, account.id)
  tellRun(cloud, approved)
  return ok({ run: run.number, save: run.save })
}

/** Whether a machine leaves a run with others' doing in it alone until an owner or admin has looked at what it runs. */
export function needsApproval(cloud: Cloud, project: Project, run: Run, claimant?: string): boolean {
  const hands = [run.account, ...run.hands, ...secretAnswerers(cloud, project, run)]
  return toBeLookedAt(cloud, project, run, hands, claimant).length > 0
}

/** The same once somebody may have done so: a secret that was set anew since is to be looked at again. */
export function waitsForApproval(cloud: Cloud, project: Project, run: Run, claimant?: string): boolean {
  if (run.approved === undefined) return needsApproval(cloud, project, run, claimant)
  return toBeLookedAt(cloud, project, run, secretAnswerers(cloud, project, run), claimant).length > 0
}

/** Whose doing is to be looked at: a run that waited goes on with whoever sent last, who may be an admin. */
export function setOffBy(cloud: Cloud, project: Project, run: Run): string {
  return toBeLookedAt(cloud, project, run, [run.account, ...run.hands])[0] ?? run.account
}

/** Those of the hands in a run that are neither an owner's nor an admin's, nor those of whoever carries it out. */
function toBeLookedAt(cloud: Cloud, { team }: Project, run: Run, hands: string[], claimant?: string): string[] {
  const own = run.def.runsOn === 'maker' ? run.account : claimant
  const manages = (hand: string) => ['owner', 'admin'].includes(badgeOf(cloud.state, team, hand) ?? '')
  return hands.filter(hand => hand !== own && !manages(hand))
}

/** By its value a secret can steer what the steps do. */
function secretAnswerers(cloud: Cloud, project: Project, run: Run): string[] {
  return secretHands(cloud.state, secretPlaces(project), run.def.needs.secrets).map(({ answers }) => answers)
}

/** Where a run's secrets come from, the project's own first. */
export function secretPlaces({ id, team }: Project): string[] {
  return [`project/${id}`, `team/${team}`]
}
