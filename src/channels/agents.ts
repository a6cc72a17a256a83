import { asGiven, flag, options, text } from './marks.ts'
import { push, request } from './table.ts'

/** The page names the theme alone; a record with it is sent. */
const themed = Object.assign(options({ theme: asGiven }), { sends: (theme: unknown) => ({ theme }) })

/** What the page can ask about AI agents: sessions, hooks, connections. */
export const agentsChannels = {
  agentRun: request('agents:run', [text, text]),
  agentsList: request('agents:list', []),
  hooksStatus: request('hooks:status', []),
  hooksSwitch: request('hooks:switch', [flag]),
  mcpClients: request('mcp:clients', []),
  mcpAutoConnect: request('mcp:auto-connect', [flag]),
  mcpChoose: request('mcp:choose', [options({ add: asGiven, decline: asGiven, remove: asGiven })]),
  openConnector: request('velloran:open-connector', [themed]),
  onAgentsChanged: push('agents:changed', { to: 'every window' }),
}

/** What the connector's window can ask: its own three buttons. */
export const connectorChannels = {
  minimize: request('connector:win-minimize', []),
  maximize: request('connector:win-maximize', []),
  close: request('connector:win-close', []),
}
