import { asGiven, flag, options, text } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about AI agents: sessions, hooks, connections. */
export const agentsChannels = {
  agentRun: request('agents:run', [text, text]),
  agentsList: request('agents:list', []),
  hooksStatus: request('hooks:status', []),
  hooksSwitch: request('hooks:switch', [flag]),
  mcpClients: request('mcp:clients', []),
  mcpAutoConnect: request('mcp:auto-connect', [flag]),
  mcpChoose: request('mcp:choose', [options({ add: asGiven, decline: asGiven, remove: asGiven })]),
  openConnector: request('velloran:open-connector', [options({ theme: asGiven })]),
  onAgentsChanged: push('agents:changed', { to: 'every window' }),
  connectorMinimize: request('connector:win-minimize', [person]),
  connectorMaximize: request('connector:win-maximize', [person]),
  connectorClose: request('connector:win-close', [person]),
}
