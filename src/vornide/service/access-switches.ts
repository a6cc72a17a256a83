import { asFields } from '../../base/json-of.ts'
import type { Answer, Request } from './pipe.ts'
import { vornideSend } from './request-pipe.ts'

const SWITCHES = ['mcp', 'cli', 'pipe', 'census'] as const

/** Who may ask the search service: AI agents, the command line, other programs; and whether it counts its use. */
type AccessConfig = { mcp: boolean; cli: boolean; pipe: boolean; census?: boolean }

export async function getAccessConfig(): Promise<AccessConfig | null> {
  const answer = await vornideSend({ cmd: 'access_get' }, 5000).catch(asNothing)
  return typeof answer.mcp === 'boolean' ? configOf(answer) : null
}

export async function setAccessConfig(switches: unknown): Promise<AccessConfig | null> {
  const answer = await vornideSend(accessSetCommand(switches), 5000).catch(asNothing)
  return answer.ok === true ? configOf(answer) : null
}

export function accessSetCommand(switches: unknown): Request {
  const given = asFields(switches)
  const set = SWITCHES.filter(name => typeof given[name] === 'boolean').map(name => [name, given[name]])
  return { cmd: 'access_set', ...Object.fromEntries(set) }
}

function configOf({ mcp, cli, pipe, census }: Answer): AccessConfig {
  return { mcp: !!mcp, cli: !!cli, pipe: !!pipe, ...(typeof census === 'boolean' ? { census } : {}) }
}

const asNothing = (): Answer => ({})
