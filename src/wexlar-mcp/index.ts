export type { McpEntry } from '../install/agents/agent.ts'
export { AGENT_IDS, agents, ConfigUnreadable, type McpAgent } from './agent-config.ts'
export {
  type AgentResult,
  addTo,
  type ClientState,
  clientStates,
  connectAtLaunch,
  type DetectedAgent,
  decline,
  detectAgent,
  detectAllAgents,
  findServerInAgents,
  getInstalledAgents,
  getUniqueServerNames,
  installServer,
  installToAgents,
  installToAll,
  type ListedServer,
  listAgentServers,
  listAllServers,
  reconcileAtLaunch,
  removeFromAgents,
  removeFromAll,
  removeServer,
  takeOut,
} from './connect-agents.ts'
export { autoConnectOn, ledgerPath, setAutoConnect } from './ledger.ts'
