import { existsSync } from 'node:fs'
import { dirname, sep } from 'node:path'
import { dropEmptyFolders } from '../base/files-and-folders.ts'
import { isRecord } from '../base/json-of.ts'
import type { McpEntry } from '../install/agents/agent.ts'
import { defaultContext, type HarnessContext } from '../install/agents/agent.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'
import {
  agentById,
  agents,
  ConfigUnreadable,
  dropBackup,
  type McpAgent,
  normalizeServerConfig,
  readConfig,
  readServerMap,
  removeServerFromConfig,
  writeConfig,
} from './agent-config.ts'
import { autoConnectOn, type ClientRow, clientRow, commandOf, forgetClient, isOurs, setClient } from './ledger.ts'
import { getNestedValue, setNestedValue } from './nested.ts'

const SERVER_NAME = 'velloran'

export type AgentResult = { agentId: string; success: boolean; configPath: string; error?: string }

/** Adds our entry for these agents. One of the same name that the person wrote is never touched. */
export function addTo(
  ids: string[],
  entry: McpEntry,
  name: string = SERVER_NAME,
  context: HarnessContext = defaultContext(),
): AgentResult[] {
  const add = (agent: McpAgent) => {
    const current = currentEntry(agent, name)
    if (current !== undefined && !isOurs(current, clientRow(agent.id, context), agent.format)) {
      return `${agent.displayName} already has an "${name}" entry of your own: it is left as it is`
    }
    putEntry(agent, name, entry)
    return undefined
  }
  return forEachAgent(ids, context, add, agent =>
    // As it stands there now: the file may have had more in it, which stays.
    setClient(agent.id, 'added', { entry: currentEntry(agent, name) }, context),
  )
}

/** Takes our entry out for these agents. */
export function takeOut(
  ids: string[],
  name: string = SERVER_NAME,
  context: HarnessContext = defaultContext(),
): AgentResult[] {
  const take = (agent: McpAgent) => {
    const current = currentEntry(agent, name)
    if (current === undefined) return undefined
    if (!isOurs(current, clientRow(agent.id, context), agent.format)) {
      return `the "${name}" entry in ${agent.displayName} is your own, so it is left as it is`
    }
    return dropEntry(agent, name)
  }
  return forEachAgent(ids, context, take, agent => {
    tidyAfter(agent)
    setClient(agent.id, 'removed', undefined, context)
  })
}

/** Takes out each entry of ours whose program is gone. Those agents are connected anew once there is one. */
export function takeOutDead(
  isThere: (command: string) => boolean,
  name: string = SERVER_NAME,
  context: HarnessContext = defaultContext(),
): string[] {
  const dead = agents(context).filter(agent => {
    const entry = readable(() => currentEntry(agent, name))?.value
    const command = commandOf(entry)
    return command !== null && !isThere(command) && isOurs(entry, clientRow(agent.id, context), agent.format)
  })
  const ids = dead.map(({ id }) => id)
  const gone = forEachAgent(
    ids,
    context,
    agent => dropEntry(agent, name),
    agent => {
      tidyAfter(agent)
      forgetClient(agent.id, context)
    },
  )
  return gone.filter(({ success }) => success).map(({ agentId }) => agentId)
}

/** Remembers that the person does not want these agents connected. */
export function decline(ids: string[], context?: HarnessContext): void {
  for (const id of ids) setClient(id, 'declined', undefined, context)
}

/** Connects every installed agent that nobody has decided on yet. Answers those connected now. */
export function connectAtLaunch(
  entry: McpEntry,
  name: string = SERVER_NAME,
  context: HarnessContext = defaultContext(),
): string[] {
  if (!autoConnectOn(context)) return []
  return agents(context)
    .filter(agent => isInstalled(agent) && !clientRow(agent.id, context))
    .filter(agent => {
      const current = readable(() => currentEntry(agent, name))
      if (!current) return false
      if (current.value === undefined) return addTo([agent.id], entry, name, context)[0]!.success
      if (isOurs(current.value, undefined, agent.format)) {
        setClient(agent.id, 'added', { entry: current.value }, context)
      }
      return false
    })
    .map(({ id }) => id)
}

/** Notes where the person has taken our entry out by hand, so that it stays out. */
export function reconcileAtLaunch(
  name: string = SERVER_NAME,
  context: HarnessContext = defaultContext(),
): { removed: string[] } {
  const gone = agents(context).filter(agent => {
    if (clientRow(agent.id, context)?.state !== 'added') return false
    const current = readable(() => currentEntry(agent, name))
    return current !== undefined && current.value === undefined
  })
  for (const { id } of gone) setClient(id, 'removed', undefined, context)
  return { removed: gone.map(({ id }) => id) }
}

export type ClientState = {
  id: string
  name: string
  installed: boolean
  state: ClientRow['state'] | null
  /** Whether the agent's file has an entry of our name, and whether that is ours. */
  present: boolean
  ours: boolean
  /** Its file is not in a form that we read, so that nothing is known of an entry. */
  unreadable?: true
}

/** Every agent that is installed or decided on. */
export function clientStates(name: string = SERVER_NAME, context: HarnessContext = defaultContext()): ClientState[] {
  return agents(context).flatMap(agent => {
    const row = clientRow(agent.id, context)
    const installed = isInstalled(agent)
    if (!installed && !row) return []
    const read = readable(() => currentEntry(agent, name))
    const present = read?.value !== undefined
    const ours = present && isOurs(read.value, row, agent.format)
    const state = { id: agent.id, name: agent.displayName, installed, state: row?.state ?? null, present, ours }
    return [read ? state : { ...state, unreadable: true }]
  })
}

export type DetectedAgent = Pick<McpAgent, 'id' | 'displayName' | 'globalConfigPath' | 'localConfigPath' | 'format'> & {
  installed: boolean
  serverCount: number
}

export function detectAgent(id: string, context?: HarnessContext): DetectedAgent | undefined {
  return detectAllAgents(context).find(agent => agent.id === id)
}

export function detectAllAgents(context?: HarnessContext): DetectedAgent[] {
  return agents(context).map(agent => {
    const { id, displayName, globalConfigPath, localConfigPath, format } = agent
    const installed = isInstalled(agent)
    const serverCount = installed ? Object.keys(serversOf(agent)).length : 0
    return { id, displayName, installed, globalConfigPath, localConfigPath, format, serverCount }
  })
}

export function getInstalledAgents(context?: HarnessContext): DetectedAgent[] {
  return detectAllAgents(context).filter(({ installed }) => installed)
}

/** Writes any server's entry into an agent's file, whoever wrote the one that is there. */
export function installServer(name: string, entry: McpEntry, id: string, context?: HarnessContext): AgentResult {
  return forEachAgent([id], context, agent => {
    putEntry(agent, name, entry)
    return undefined
  })[0]!
}

export function removeServer(name: string, id: string, context?: HarnessContext): AgentResult {
  return forEachAgent([id], context, agent => dropEntry(agent, name))[0]!
}

export function installToAgents(name: string, entry: McpEntry, ids: string[], context?: HarnessContext): AgentResult[] {
  return ids.map(id => installServer(name, entry, id, context))
}

export function installToAll(name: string, entry: McpEntry, context?: HarnessContext): AgentResult[] {
  return installToAgents(name, entry, installedIds(context), context)
}

export function removeFromAgents(name: string, ids: string[], context?: HarnessContext): AgentResult[] {
  return ids.map(id => removeServer(name, id, context))
}

export function removeFromAll(name: string, context?: HarnessContext): AgentResult[] {
  return removeFromAgents(name, installedIds(context), context)
}

export type ListedServer = { name: string; agentId: string; scope: 'global'; config: JsonRecord; configPath: string }

export function listAllServers(context?: HarnessContext): ListedServer[] {
  return installedIds(context).flatMap(id => listAgentServers(id, context))
}

export function listAgentServers(id: string, context?: HarnessContext): ListedServer[] {
  const agent = agentById(id, context)
  if (!agent) return []
  return Object.entries(serversOf(agent)).map(([name, entry]) => ({
    name,
    agentId: id,
    scope: 'global',
    config: normalizeServerConfig(id, entry),
    configPath: agent.globalConfigPath,
  }))
}

export function getUniqueServerNames(context?: HarnessContext): string[] {
  return [...new Set(listAllServers(context).map(({ name }) => name))].sort()
}

export function findServerInAgents(name: string, context?: HarnessContext): ListedServer[] {
  return listAllServers(context).filter(server => server.name === name)
}

/**
 * Does the step for each agent. What it answers or throws is that agent's error, and the others go on. What is to be
 * noted after a success may throw.
 */
function forEachAgent(
  ids: string[],
  context: HarnessContext | undefined,
  step: (agent: McpAgent) => string | undefined,
  note?: (agent: McpAgent) => void,
): AgentResult[] {
  return ids.map(id => {
    const agent = agentById(id, context)
    if (!agent) return { agentId: id, success: false, configPath: '', error: `Unknown agent: ${id}` }
    const result = { agentId: id, configPath: agent.globalConfigPath }
    const error = errorOf(() => step(agent))
    if (error !== undefined) return { ...result, success: false, error }
    note?.(agent)
    return { ...result, success: true }
  })
}

function errorOf(step: () => string | undefined): string | undefined {
  try {
    return step()
  } catch (error) {
    return (error instanceof Error && error.message) || 'Unknown error'
  }
}

function currentEntry(agent: McpAgent, name: string): unknown {
  const servers = readServerMap(agent.globalConfigPath, agent.format, agent.configKey)
  return Object.hasOwn(servers, name) ? servers[name] : undefined
}

function putEntry(agent: McpAgent, name: string, entry: McpEntry): void {
  const { globalConfigPath, format, configKey } = agent
  const servers = format === 'json' ? getNestedValue(readConfig(globalConfigPath, format), configKey) : undefined
  if (!isRecord(servers ?? {})) {
    throw new ConfigUnreadable(globalConfigPath, `JSON whose ${configKey}: is no object, which this app does not edit`)
  }
  const reshaped = agent.transformConfig?.(name, entry, false) ?? entry
  writeConfig(globalConfigPath, setNestedValue({}, configKey, { [name]: reshaped }), format)
}

function dropEntry({ globalConfigPath, format, configKey }: McpAgent, name: string): string | undefined {
  const isGone = removeServerFromConfig(globalConfigPath, format, configKey, name)
  return isGone ? undefined : `Server "${name}" not found in config`
}

/** Takes away what else came with our entry: a copy of the file before it, and folders that hold nothing now. */
function tidyAfter({ globalConfigPath, detectPaths }: McpAgent): void {
  dropBackup(globalConfigPath)
  const folder = dirname(globalConfigPath)
  const agents = detectPaths.find(path => folder.startsWith(path + sep))
  if (agents) dropEmptyFolders(agents, folder)
}

function installedIds(context?: HarnessContext): string[] {
  return agents(context)
    .filter(isInstalled)
    .map(({ id }) => id)
}

function isInstalled({ detectPaths }: McpAgent): boolean {
  return detectPaths.some(existsSync)
}

function serversOf(agent: McpAgent): JsonRecord {
  return readable(() => readServerMap(agent.globalConfigPath, agent.format, agent.configKey))?.value ?? {}
}

/** What the file says, if anything can be told of it. */
function readable<Value>(read: () => Value): { value: Value } | undefined {
  try {
    return { value: read() }
  } catch {
    return undefined
  }
}
