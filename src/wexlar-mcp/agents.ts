import type { AgentMcp, ConfigFormat, McpPlaces, McpTransport } from '../install/agents/agent.ts'
import { MCP_AGENTS } from '../install/agents/agents.ts'
import { defaultContext, type HarnessContext } from '../install/agents/config-folders.ts'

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
