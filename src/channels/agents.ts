import { asGiven, flag, options, text } from './marks.ts'
import { changes, looks, push } from './table.ts'

/** The page names the theme alone; a record with it is sent. */
const themed = Object.assign(options({ theme: asGiven }), { sends: (theme: unknown) => ({ theme }) })

/** What the page can ask about AI agents: sessions, hooks, connections. */
export const agentsChannels = {
  agentRun: looks('agents:run', [text, text]),
  agentsList: looks('agents:list', []),
  hooksStatus: looks('hooks:status', []),
  hooksSwitch: changes('hooks:switch', [flag]),
  mcpClients: looks('mcp:clients', []),
  mcpAutoConnect: changes('mcp:auto-connect', [flag]),
  mcpChoose: changes('mcp:choose', [options({ add: asGiven, decline: asGiven, remove: asGiven })]),
  openConnector: changes('velloran:open-connector', [themed]),
  onAgentsChanged: push('agents:changed', { to: 'every window' }),
}

/** What the connector's window can ask: its own three buttons. */
export const connectorChannels = {
  minimize: changes('connector:win-minimize', []),
  maximize: changes('connector:win-maximize', []),
  close: changes('connector:win-close', []),
}
