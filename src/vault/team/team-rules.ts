import { asFields } from '../../base/json-of.ts'
import { isRecent } from '../../base/recent.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { projectTeamOf, TEAM_UNKNOWN, tagsRoot } from '../projects/hosted-project.ts'
import { teamApi, teamApiRefusal, teamIdRefusal } from './team-api.ts'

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
  if (team === null) return refused(TEAM_UNKNOWN)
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
