import { callEnv } from '../src/vault/service/call-environment.ts'

/** What else decides how a command looks and what it finds, beside the settings of ours that go with each call. */
const SURROUNDINGS = ['HOME', 'USERPROFILE', 'APPDATA', 'XDG_DATA_HOME', 'TZ', 'LC_ALL', 'LC_TIME', 'LANG']

/**
 * The environment by which a call and the service are compared. A command that would find another home folder there,
 * or another time zone, is not for the service: it goes on in its own process.
 */
export function comparedEnvironment(env: NodeJS.ProcessEnv): Record<string, string> {
  const others = [...SURROUNDINGS.map(name => env[name] ?? ''), process.umask().toString(8)]
  return { ...callEnv(env), VELLORAN_SURROUNDINGS: others.join('|').slice(0, 4000) }
}
