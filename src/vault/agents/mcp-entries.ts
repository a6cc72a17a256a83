import { existsSync } from 'node:fs'
import { isAbsolute, join, posix } from 'node:path'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { identity } from '../../install/install-identity.ts'
import { windowsToolFolder } from '../../install/installed-quarn.ts'
import { AGENT_IDS } from '../../wexlar-mcp/agent-config.ts'
import {
  type AgentResult,
  addTo,
  type ClientState,
  clientStates,
  connectAtLaunch,
  decline,
  reconcileAtLaunch,
  takeOut,
  takeOutDead,
} from '../../wexlar-mcp/connect-agents.ts'
import { autoConnectOn, setAutoConnect } from '../../wexlar-mcp/ledger.ts'

let mcpConnectedNow: string[] = []

/** How AI agents start our MCP server. */
function ourMcpEntry(): { command: string; args: string[] } {
  const command =
    process.platform === 'win32' ? 'velloran-mcp' : posix.join(getBaseDataDir(process.platform), 'bin', 'velloran-mcp')
  return { command, args: [] }
}

/** Why no agent could start our MCP server; nothing where it can. */
function mcpServerFault(): string | undefined {
  const { command } = ourMcpEntry()
  if (isThere(command)) return undefined
  return `Velloran has no MCP server on this computer yet (${command})`
}

/** Whether an agent that has this command finds its program. Windows looks for ours in the folder of our tools. */
function isThere(command: string): boolean {
  if (isAbsolute(command)) return existsSync(command)
  return command !== ourMcpEntry().command || existsSync(join(windowsToolFolder(), `${command}.exe`))
}

/**
 * Once at each start of the application: heeds what the person took out by hand, and connects new agents. One that can't
 * start its server complains each time.
 */
export function maybeAutoInstallMcp(): void {
  const name = identity().mcpServerName
  try {
    const dead = takeOutDead(isThere, name)
    if (dead.length > 0) console.error(`[mcp] taken out, as their server is gone: ${dead.join(', ')}`)
    const { removed } = reconcileAtLaunch(name)
    if (removed.length > 0) {
      console.error(`[mcp] taken out by you since the last launch, left out: ${removed.join(', ')}`)
    }
    mcpConnectedNow = mcpServerFault() ? [] : connectAtLaunch(ourMcpEntry(), name)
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
  const error = mcpServerFault()
  const wanted = agentIdsIn(choice.add)
  const added = error
    ? wanted.map(agentId => ({ agentId, success: false, configPath: '', error }))
    : addTo(wanted, ourMcpEntry(), name)
  decline(agentIdsIn(choice.decline))
  const removed = takeOut(agentIdsIn(choice.remove), name)
  return { ok: true, added, removed, clients: clientStates(name) }
}

/** Which agents have our server, whether new ones get it unasked, and why none can have it. */
export function mcpStates(): { ok: true; clients: ClientState[]; auto: boolean; fault?: string } {
  const fault = mcpServerFault()
  return { ok: true, clients: clientStates(identity().mcpServerName), auto: autoConnectOn(), ...(fault && { fault }) }
}

export function setMcpAutoConnect(on: boolean): { ok: true; auto: boolean } {
  setAutoConnect(on)
  return { ok: true, auto: on }
}

function agentIdsIn(list: unknown): string[] {
  const known: readonly string[] = AGENT_IDS
  return Array.isArray(list) ? list.map(String).filter(id => known.includes(id)) : []
}
