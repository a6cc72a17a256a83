import { RUNNING_AGENTS } from './agents/agents.ts'

/** The metadata keys under which a save says that an AI agent or a person made it. */
export const AI_KEYS = {
  by: 'velloran.by',
  source: 'velloran.by_source',
  agent: 'velloran.agent',
  model: 'velloran.agent_model',
  session: 'velloran.agent_session',
  name: 'velloran.agent_name',
} as const

const SESSION_ID = /^[A-Za-z0-9._:-]{1,128}$/
const AGENT_NAME = /^[A-Za-z0-9_ .:@-]{1,80}$/

type Environment = Record<string, string | undefined>
type TagSession = { parents: string[]; agent: string; source: 'detected' }

/** The metadata of a save made from this environment: who made it and how that is known. Null when nothing says. */
export function aiTag(
  env: Environment = process.env,
  nameOf?: (agent: string, session?: string) => string | null | undefined,
): Record<string, string> | null {
  const agent = detectedAgent(env)
  const declared = ['person', 'agent'].find(maker => maker === env.VELLORAN_SAVE_BY)
  if (!agent && !declared) return null
  const tag: Record<string, string> = {
    [AI_KEYS.by]: declared ?? 'agent',
    [AI_KEYS.source]: declared ? 'declared' : 'detected',
  }
  if (agent) {
    const model = modelOf(env)
    const session = sessionOf(env) ?? undefined
    const name = nameOf?.(agent, session)
    tag[AI_KEYS.agent] = agent
    if (model) tag[AI_KEYS.model] = model
    if (session) tag[AI_KEYS.session] = session
    if (name && AGENT_NAME.test(name)) tag[AI_KEYS.name] = name
  }
  return tag
}

/** Which AI agent runs this command, if any. */
export function detectedAgent(env: Environment = process.env): string | null {
  if (isSet(env.VELLORAN_MCP_CLIENT)) return env.VELLORAN_MCP_CLIENT.trim().slice(0, 80)
  const runner = RUNNING_AGENTS.find(({ runs }) => showsIn(env, runs))
  if (runner) return runner.id
  if (isSet(env.AI_AGENT)) return env.AI_AGENT.trim().slice(0, 80)
  return null
}

export function sessionOf(env: Environment = process.env): string | null {
  const named = RUNNING_AGENTS.flatMap(({ runs }) => runs.session ?? [])
  const ids = [...named, 'VELLORAN_MCP_SESSION'].map(name => env[name]?.trim() ?? '')
  return ids.find(id => SESSION_ID.test(id)) ?? null
}

/** The word under which an agent's tags are filed. */
export function agentParent(agent: string): string {
  return (
    agent
      .normalize('NFC')
      .trim()
      .toLowerCase()
      .replace(/[\s_]+/g, '-')
      .replace(/[,\u0000-\u001f\u007f]/g, '')
      .slice(0, 64) || 'agent'
  )
}

/** Where the tags that this command sets belong when an agent runs it. */
export function tagSession(env: Environment = process.env): TagSession | null {
  const agent = detectedAgent(env)
  if (!agent) return null
  return { parents: [...new Set(['ai', agentParent(agent)])].sort(), agent, source: 'detected' }
}

function modelOf(env: Environment): string | undefined {
  const runner = RUNNING_AGENTS.find(({ runs }) => runs.models && showsIn(env, runs))
  const named = runner?.runs.models ?? (isSet(env.AI_AGENT) ? ['AI_AGENT_MODEL'] : [])
  return named
    .map(name => env[name]?.trim())
    .find(Boolean)
    ?.slice(0, 120)
}

function showsIn(env: Environment, { signs }: { signs: readonly string[] }): boolean {
  return signs.some(sign => isSet(env[sign]))
}

function isSet(value: string | undefined): value is string {
  return typeof value === 'string' && value.trim() !== '' && value !== '0'
}
