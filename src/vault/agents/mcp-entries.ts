import { posix } from 'node:path'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { identity } from '../../install/identity.ts'
import { AGENT_IDS } from '../../wexlar-mcp/agents.ts'
import { autoConnectOn, setAutoConnect } from '../../wexlar-mcp/ledger.ts'
import {
  type AgentResult,
  addTo,
  type ClientState,
  clientStates,
  connectAtLaunch,
  decline,
  reconcileAtLaunch,
  takeOut,
} from '../../wexlar-mcp/manager.ts'

let mcpConnectedNow: string[] = []

/** How AI agents start our MCP server. */
export function ourMcpEntry(): { command: string; args: string[] } {
  const command =
    process.platform === 'win32' ? 'velloran-mcp' : posix.join(getBaseDataDir(process.platform), 'bin', 'velloran-mcp')
  return { command, args: [] }
}

/** Once at each start of the application: heeds what the person took out by hand, and connects new agents. */
export function maybeAutoInstallMcp(): void {
  const name = identity().mcpServerName
  try {
    const { removed } = reconcileAtLaunch(name)
    if (removed.length > 0) {
      console.error(`[mcp] taken out by you since the last launch, left out: ${removed.join(', ')}`)
    }
    mcpConnectedNow = connectAtLaunch(ourMcpEntry(), name)
    if (mcpConnectedNow.length > 0) console.error(`[mcp] connected: ${mcpConnectedNow.join(', ')}`)
  } catch (error) {
    console.error(`[mcp] the AI tools' record could not be read: ${error}`)
  }
}

/** The agents that this start connected; told once. */
export function takeMcpConnectedNow(): string[] {
  const ids = mcpConnectedNow
  mcpConnectedNow = []
  return ids
}

export type McpChosen = { ok: true; added: AgentResult[]; removed: AgentResult[]; clients: ClientState[] }

/** What the person chose for each agent. Lists may hold anything: only ids of agents count. */
export function chooseMcp(choice: { add?: unknown; decline?: unknown; remove?: unknown }): McpChosen {
  const name = identity().mcpServerName
  const added = addTo(agentIdsIn(choice.add), ourMcpEntry(), name)
  decline(agentIdsIn(choice.decline))
  const removed = takeOut(agentIdsIn(choice.remove), name)
  return { ok: true, added, removed, clients: clientStates(name) }
}

/** Which agents have our server, and whether new ones get it unasked. */
export function mcpStates(): { ok: true; clients: ClientState[]; auto: boolean } {
  return { ok: true, clients: clientStates(identity().mcpServerName), auto: autoConnectOn() }
}

export function setMcpAutoConnect(on: boolean): { ok: true; auto: boolean } {
  setAutoConnect(on)
  return { ok: true, auto: on }
}

function agentIdsIn(list: unknown): string[] {
  const known: readonly string[] = AGENT_IDS
  return Array.isArray(list) ? list.map(String).filter(id => known.includes(id)) : []
}
