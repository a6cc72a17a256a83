import { isRecord } from '../base/json-of.ts'
import type { AgentMcp, ConfigFormat, GeneralForm, McpPlaces, McpTransport } from '../install/agents/agent.ts'
import { defaultContext, type HarnessContext } from '../install/agents/agent.ts'
import { MCP_AGENTS } from '../install/agents/agents.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'

/** Where an AI agent keeps its MCP servers on this computer, and in which form it wants an entry. */
export type McpAgent = Omit<AgentMcp, 'places'> &
  McpPlaces & { id: string; displayName: string; configKey: string; format: ConfigFormat; transports: McpTransport[] }

/** Every agent that takes MCP servers, in the order of all lists. */
export function agents(context: HarnessContext = defaultContext()): McpAgent[] {
  return MCP_AGENTS.map(({ id, name, mcp: { places, ...traits } }) => ({
    id,
    displayName: name,
    configKey: 'mcpServers',
    format: 'json',
    transports: ['stdio', 'sse', 'http'],
    ...traits,
    ...places(context),
  }))
}

export const AGENT_IDS: readonly string[] = MCP_AGENTS.map(({ id, mcp }) => mcp.id ?? id)

export function agentById(id: string, context?: HarnessContext): McpAgent | undefined {
  return agents(context).find(agent => agent.id === id)
}

const usual: GeneralForm = ({ command, args, url, headers, env, type }) => ({ command, args, url, headers, env, type })

/** An agent's own entry in the general form, for lists. */
export function normalizeServerConfig(agentId: string, entry: unknown): JsonRecord {
  if (!isRecord(entry)) return {}
  const { general = usual } = agentById(agentId) ?? {}
  return Object.fromEntries(Object.entries(general(entry)).filter(([, value]) => value !== undefined))
}
