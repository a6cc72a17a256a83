import { type Cloud, now } from '../cloud-context.ts'
import { newId } from '../cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { sharesOf } from '../projects.ts'
import { type Entered, signToken } from '../scoped-tokens.ts'
import { badgeOf } from '../teams.ts'
import { waitsForApproval } from './run-approval.ts'
import { isMachineId, runnersOf } from './runners.ts'
import { currentRun, endRun, keepLog, keepRun, type Run, type RunPlace, runByNumber, tellRun } from './runs.ts'
import { secretValue } from './secrets.ts'

/** A machine stops a run's steps half a minute before its lease ends. */
const REPORT_MS = 30_000
const OUTCOMES = ['ok', 'nothing', 'failed', 'stale'] as const

/** Gives an offered run to a machine, with all that it needs to carry it out. */
export function claimRun(cloud: Cloud, ask: Ask, entered: Entered, place: RunPlace): Answer {
  const { project, account } = entered
  const machine = text(ask.body.machine)
  if (!isMachineId(machine)) return refuse(400, 'bad_request', 'a machine is named by its id')
  const run = currentRun(cloud.state, project.id, place.action, place.branch)
  if (!run) return refuse(409, 'nothing', 'no run of this action is offered')
  if (run.state !== 'offered') return refuse(409, 'taken', `${run.lease?.name} has this run`)
  const name = runnerName(cloud, entered, machine)
  const refusal = claimRefusal(cloud, entered, run, { os: text(ask.body.os), name })
  if (refusal !== undefined) return refuse(409, 'not_yours', refusal)
  const secrets = secretsFor(cloud, entered, run)
  if ('status' in secrets) return secrets
  const ends = now(cloud) + run.def.timeout * 60_000 + REPORT_MS
  const lease = { id: newId(), machine, name: name ?? machine, account: account.id, ends, heard: now(cloud) }
  const claimed: Run = { ...run, state: 'claimed', lease, attempts: run.attempts + 1, startedAt: now(cloud) }
  keepRun(cloud.state, claimed)
  tellRun(cloud, claimed)
  const { action, branch, branchName, def, save, changed, inputs, trigger } = run
  return ok({
    run: run.number,
    lease: lease.id,
    token: runToken(cloud, entered, claimed),
    expires_at: Math.floor(ends / 1000),
    machine: lease.name,
    secrets: secrets.values,
    ask: { action, branch, branch_name: branchName, def, save, number: run.saveNumber, changed, inputs, trigger },
  })
}

function runnerName(cloud: Cloud, { project, account }: Entered, machine: string): string | undefined {
  const runners = [`project/${project.id}`, `team/${project.team}`].flatMap(place => runnersOf(cloud.state, place))
  return runners.find(runner => runner.machine === machine && runner.account === account.id)?.name
}

/** Why this machine leaves a run to others. */
function claimRefusal(
  cloud: Cloud,
  { project, account, access }: Entered,
  run: Run,
  by: { os: string; name: string | undefined },
): string | undefined {
  const { def } = run
  if (def.os !== undefined && def.os !== by.os) return `it runs on ${def.os} only`
  if (run.branchName === 'main' && def.needs.write.length > 0 && !access.pushesMain) {
    return 'main is protected on this project, and this account may not save to it'
  }
  if (def.runsOn === 'maker') {
    if (run.account !== account.id) return 'it runs on a machine of whoever pushed the save'
  } else {
    if (by.name === undefined) return 'this machine is not switched on for this project or its team'
    if (def.runsOn !== 'team' && def.runsOn !== by.name) return `it runs on ${def.runsOn} only`
  }
  const waits = waitsForApproval(cloud, project, run, account.id)
  return waits ? "it waits until the team's owner or an admin approves what it runs" : undefined
}

/** What the action names, the project's own before the team's, which only go to machines of the team's people. */
function secretsFor(
  cloud: Cloud,
  { project, account }: Entered,
  run: Run,
): { values: Record<string, string> } | Answer {
  const values: Record<string, string> = {}
  const isOnTeam = (person: string) => badgeOf(cloud.state, project.team, person) !== undefined
  // Whoever writes to a project chooses what its actions do with their secrets.
  const writers = sharesOf(cloud.state, project.id).filter(({ role }) => role === 'write')
  const hasGuests = writers.some(writer => !isOnTeam(writer.account))
  for (const name of run.def.needs.secrets) {
    const ofTeam = isOnTeam(account.id) ? secretValue(cloud.state, `team/${project.team}`, name) : undefined
    const value = secretValue(cloud.state, `project/${project.id}`, name) ?? (hasGuests ? undefined : ofTeam)
    if (value === undefined && ofTeam !== undefined)
      return refuse(
        409,
        'no_secret',
        `the team's secret ${name} stays out of a project that people outside the team may write to: quarn action-secrets set ${name}`,
      )
    if (value === undefined)
      return refuse(409, 'no_secret', `the secret ${name} is not set: quarn action-secrets set ${name}`)
    values[name] = value
  }
  return { values }
}

function runToken(cloud: Cloud, { project, account }: Entered, { number, lease }: Run): string {
  return signToken(cloud.state, {
    ...{ kind: 'repository', repository: project.id, also: [], run: { number: number!, lease: lease!.id } },
    ...{ sub: account.id, team: project.team, scopes: {} },
    ...{ iat: Math.floor(now(cloud) / 1000), exp: Math.ceil(lease!.ends / 1000) },
  })
}

/** Keeps a run on its machine, and tells it the branch's newest save: another than the run's own stops it. */
export function beatRun(cloud: Cloud, ask: Ask, { project, saves }: Entered, place: RunPlace): Answer {
  const run = heldRun(cloud, ask, project.id, place)
  if (!run || run.state === 'ended') return leaseGone()
  keepRun(cloud.state, { ...run, lease: { ...run.lease!, heard: now(cloud) } })
  // Its own save does not make it stale.
  return ok({ save: run.state === 'saved' ? run.save : (saves.branch(place.branch)?.latest ?? run.save) })
}

/** Takes a run's report, its log included. */
export function finishRun(cloud: Cloud, ask: Ask, { project }: Entered, place: RunPlace): Answer {
  const { outcome, why, seconds, log } = ask.body
  const run = heldRun(cloud, ask, project.id, place)
  if (!run) return leaseGone()
  const known = OUTCOMES.find(word => word === outcome)
  if (known === undefined) return refuse(400, 'bad_request', `an outcome is one of ${OUTCOMES.join(', ')}`)
  // The answer to the first report may have been lost.
  if (run.state === 'ended') return ok()
  keepLog(cloud.state, run, typeof log === 'string' ? log : '')
  endRun(cloud, run, {
    // What has landed is no failure, whatever came after.
    outcome: run.state === 'saved' ? 'ok' : known,
    ...(typeof why === 'string' && { why }),
    ...(typeof seconds === 'number' && { seconds }),
  })
  return ok()
}

function heldRun(cloud: Cloud, ask: Ask, project: string, place: RunPlace): Run | undefined {
  const { run: number, lease } = ask.body
  const run = typeof number === 'number' ? runByNumber(cloud.state, project, number) : undefined
  const isPlace = run?.action === place.action && run.branch === place.branch
  return isPlace && run.lease !== undefined && run.lease.id === lease ? run : undefined
}

function leaseGone(): Answer {
  return refuse(409, 'lease_gone', 'this machine no longer holds the run')
}
