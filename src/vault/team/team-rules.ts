import { asFields, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { isRecent } from '../../base/times.ts'
import { tryLater } from '../cloud/ask-cloud.ts'
import { siteAnswer } from '../cloud/ask-site.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isTeamId } from '../cloud/team-requests.ts'
import { SIGN_IN_FIRST } from '../cloud/vault-requests.ts'
import { projectTeamOf, tagsRoot, teamUnknown } from '../projects/hosted-project.ts'

/** How much the AI agents of a team's members tell each other: nothing, the files they are in, or their work too. */
export type SwarmRule = 'off' | 'files' | 'full'
type RuleAnswer = { ok: true; swarm: SwarmRule } | Refused
type ProjectRule = { ok: true; mode: SwarmRule; setting: SwarmRule; team: string } | Refused

export const TEAM_RULES_MS = 60_000
const NOT_HOSTED = "the swarm rule is the team's of a hosted project: push it first (`quarn push`)"

const teamRulesKept = new Map<string, { at: number; swarm: SwarmRule }>()

/** A team's rule, at most a minute old, or asked afresh. */
export async function teamRules(team: string, { fresh = false } = {}): Promise<RuleAnswer> {
  const kept = teamRulesKept.get(team)
  if (!fresh && kept && isRecent(kept.at, TEAM_RULES_MS)) return { ok: true, swarm: kept.swarm }
  const refusal = teamIdRefusal(team)
  if (refusal) return refusal
  try {
    const answer = await teamApi(team)
    const { rules } = asFields(asFields(answer.json).team)
    if (answer.status !== 200 || !rules) return teamApiRefusal(answer, 'the team could not be read')
    return { ok: true, swarm: noteTeamRule(team, rules) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

export async function setTeamRules(team: string, rule: string): Promise<RuleAnswer> {
  const swarm = rule.trim().toLowerCase()
  if (!isSwarmRule(swarm)) return refused(`off, files or full? (not "${rule}")`)
  const refusal = teamIdRefusal(team)
  if (refusal) return refusal
  try {
    const answer = await teamApi(team, '/rules', { method: 'POST', body: { swarm } })
    if (answer.status !== 200 || asFields(answer.json).ok !== true) {
      return teamApiRefusal(answer, 'the rule was not set')
    }
    return { ok: true, swarm: noteTeamRule(team, { swarm }) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

/** The rule in a team's rules, remembered; any other value than the three reads as `files`. */
export function noteTeamRule(team: string, rules: unknown): SwarmRule {
  const { swarm } = asFields(rules)
  const rule = isSwarmRule(swarm) ? swarm : 'files'
  teamRulesKept.set(team, { at: Date.now(), swarm: rule })
  return rule
}

/** The vault asks who is at work: a team may have another rule than a moment ago. */
export function askTeamRulesAnew(): void {
  for (const kept of teamRulesKept.values()) kept.at = 0
}

/** The rule of a repository's team: while it cannot be read the last one that was, else `files`. */
export async function projectSwarmRule(repository: string): Promise<SwarmRule> {
  const team = await projectTeamOf(repository)
  if (team === null) return 'files'
  const rules = await teamRules(team)
  return rules.ok ? rules.swarm : (teamRulesKept.get(team)?.swarm ?? 'files')
}

/** The rule of a project's team, read afresh. */
export async function swarmOfProject(folder: string): Promise<ProjectRule> {
  const project = tagsRoot(folder, NOT_HOSTED)
  if (!project.ok) return project
  const team = await projectTeamOf(project.id)
  if (team === null) return teamUnknown(project.id)
  const rules = await teamRules(team, { fresh: true })
  return rules.ok ? { ok: true, mode: rules.swarm, setting: rules.swarm, team } : rules
}

export async function setSwarmOfProject(
  folder: string,
  rule: string,
): Promise<{ ok: true; mode: SwarmRule; setting: SwarmRule; changed: boolean } | Refused> {
  const before = await swarmOfProject(folder)
  if (!before.ok) return before
  const set = await setTeamRules(before.team, rule)
  return set.ok ? { ok: true, mode: set.swarm, setting: set.swarm, changed: set.swarm !== before.mode } : set
}

function isSwarmRule(value: unknown): value is SwarmRule {
  return value === 'off' || value === 'files' || value === 'full'
}

const TIMEOUT_MS = 8000

type TeamApiAnswer = { status: number; json: unknown }

/** Asks one of a team's routes of the account API, `rest` below the team itself. Throws what the network throws. */
export async function teamApi(
  team: string,
  rest = '',
  { method = 'GET', body }: { method?: string; body?: unknown } = {},
): Promise<TeamApiAnswer> {
  const credential = currentShareCredential()
  if (credential === '') return { status: 401, json: { ok: false, error: SIGN_IN_FIRST } }
  const address = `${apiOrigin()}/api/teams/${encodeURIComponent(team)}${rest}`
  const { status, value } = await siteAnswer(address, credential, { method, body, timeoutMs: TIMEOUT_MS })
  return { status, json: value }
}

/** The refusal of an answer, in the API's own words when it has some. */
export function teamApiRefusal({ status, json }: TeamApiAnswer, what: string): Refused {
  return refused(words(asFields(json).error) ?? `${what} (${status})${tryLater(status)}`)
}

/** Why this is no team to ask about, or undefined. An id that is a path's "..", say, would reach another route. */
export function teamIdRefusal(team: string): Refused | undefined {
  return isTeamId(team) ? undefined : refused(`${team} is not a team's id`)
}
