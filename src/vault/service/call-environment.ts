import { RUNNING_AGENTS } from '../../install/agents/agents.ts'

/** A setting of ours or of the engine. */
const SETTING = /^(?:VELLORAN|KELM)_[A-Z0-9_]+$/
const VALUE_MOST = 4096

/** By which an AI agent is known that runs a command. */
const CALL_AGENT_ENV: ReadonlySet<string | undefined> = new Set([
  ...RUNNING_AGENTS.flatMap(({ runs }) => [...runs.signs, runs.session, ...(runs.models ?? [])]),
  'AI_AGENT',
  'AI_AGENT_MODEL',
])

/** What each call brings along, whatever the service itself was started with. */
const CALL_ENV_RIDES: ReadonlySet<string> = new Set([
  'VELLORAN_HUMAN_LINES',
  'VELLORAN_PROGRESS_LINES',
  'VELLORAN_CLIENT_SURFACE',
  'VELLORAN_CLIENT_VERSION',
  'VELLORAN_MCP_CLIENT',
  'VELLORAN_MCP_SESSION',
  'VELLORAN_AGENT_NAME',
  'VELLORAN_PERSON_NAME',
  'VELLORAN_SAVE_BY',
  'VELLORAN_SERVICE_AUTOSTART',
  'VELLORAN_THIN',
  'VELLORAN_USER_DATA',
  'VELLORAN_VAULT_DIST',
  'VELLORAN_TOKEN',
  'VELLORAN_SHARE_TOKEN',
  'VELLORAN_SHARE_ORIGIN',
  'VELLORAN_CLOUD_KEY',
  'VELLORAN_BUILD',
  'VELLORAN_FULL_SCHEMAS',
  'VELLORAN_KFOR',
  'VELLORAN_MCP_NO_WARM',
  'VELLORAN_NO_TELEMETRY',
  'VELLORAN_AUTHOR',
])

/** What the engine's driver sets by itself in a process that runs it. */
const CALL_ENV_ENGINE_WRITES: ReadonlySet<string> = new Set(['KELM_MAX_CONNECTIONS', 'KELM_UNCHECKED_MAX'])

type Environment = Record<string, unknown>
type Setting = [name: string, value: string]

/** The part of an environment that goes with a call. */
export function callEnv(env: Environment): Record<string, string> {
  const goes = ([name, value]: [string, unknown]) =>
    (SETTING.test(name) || CALL_AGENT_ENV.has(name)) && typeof value === 'string' && value.length <= VALUE_MOST
  return Object.fromEntries(Object.entries(env).filter(goes)) as Record<string, string>
}

/** The settings that a call must share with the service, by name. */
export function callSettings(env: Environment): Setting[] {
  const shared = Object.entries(env).filter(
    ([name, value]) => SETTING.test(name) && !CALL_ENV_RIDES.has(name) && typeof value === 'string' && value !== '',
  ) as Setting[]
  return shared.sort(([one], [other]) => (one < other ? -1 : 1))
}

/** The names of the settings in which the two differ. */
export function settingsDiffer(service: Setting[], call: Setting[]): string[] {
  const here = new Map(service)
  const there = new Map(call)
  return [...new Set([...here.keys(), ...there.keys()])]
    .filter(name => here.get(name) !== there.get(name))
    .filter(name => there.has(name) || !CALL_ENV_ENGINE_WRITES.has(name))
    .sort()
}

/** What tells who runs a command, and nothing of the person's settings. Inside Devin nobody hears Claude Code's hooks. */
const OF_CALLER = /^(?:VELLORAN_(?:MCP_CLIENT|MCP_SESSION|AGENT_NAME|SAVE_BY|AUTHOR|CLIENT_SURFACE)|DEVIN_PROJECT_DIR)$/

/** An environment for a process that outlives its starter, and works for an agent no longer. */
export function withoutCaller(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !CALL_AGENT_ENV.has(name) && !OF_CALLER.test(name)))
}

/** For a program that people use for long: what they do in it is their own doing, also where an AI agent started it. */
export function forgetCaller(): void {
  const kept = withoutCaller(process.env)
  for (const name of Object.keys(process.env))
    if (!(name in kept) && name !== 'VELLORAN_CLIENT_SURFACE') delete process.env[name]
}
