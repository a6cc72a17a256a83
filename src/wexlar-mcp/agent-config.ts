import { constants, copyFileSync, existsSync, rmSync } from 'node:fs'
import { isRecord } from '../base/json-of.ts'
import {
  type AgentMcp,
  type ConfigFormat,
  defaultContext,
  type GeneralForm,
  type HarnessContext,
  type McpPlaces,
  type McpTransport,
} from '../install/agents/agent.ts'
import { MCP_AGENTS } from '../install/agents/agents.ts'
import { editAgentFiles, readText, removeFile, writeAtomic } from '../vault/plovertack/agent-file.ts'
import { editJson, type JsonRecord, readJson, stoodEmpty } from '../vault/plovertack/json-file.ts'
import { readYaml, yamlValue } from '../vault/plovertack/yaml-text.ts'
import { deepMerge, deleteNestedKey, getNestedValue } from './nested.ts'
import { renameOver } from './rename-over.ts'
import { editToml, parseToml } from './toml-config.ts'
import { editYaml, namedEntries, unreadable } from './yaml-entries.ts'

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

/** What an agent's file holds; nothing when there is no file. Throws `ConfigUnreadable` when it cannot be told. */
export function readConfig(file: string, format: ConfigFormat): JsonRecord {
  if (format === 'json') {
    const read = readJson(file)
    if (read.ok) return read.json
    throw new ConfigUnreadable(file, read.error.replace(/: left as it is$/, ''))
  }
  const text = readText(file) ?? ''
  if (format === 'toml') return readToml(file, text)
  const top = readYaml(text)
  if (top.fault === 'unreadable') throw new ConfigUnreadable(file, unreadable(top.message))
  return yamlValue(text)
}

/** The servers at the dotted key of an agent's file. */
export function readServerMap(file: string, format: ConfigFormat, key: string): JsonRecord {
  return serversIn(readConfig(file, format), format, key)
}

function serversIn(config: JsonRecord, format: ConfigFormat, key: string): JsonRecord {
  const servers = getNestedValue(config, key)
  if (format === 'yaml-list' && Array.isArray(servers)) return namedEntries(servers)
  return isRecord(servers) ? servers : {}
}

/** Merges a part into an agent's file: a map of entries at the key where its servers lie. Nothing else in it changes. */
export function writeConfig(file: string, part: JsonRecord, format: ConfigFormat): void {
  editAgentFiles(() => writeSafely(file, merged(file, part, format)))
}

function merged(file: string, part: JsonRecord, format: ConfigFormat): string {
  const text = readText(file)
  if (format === 'json') {
    const json = deepMerge(readConfig(file, format), part)
    return text === undefined ? JSON.stringify(json, null, 2) : editJson(text, json)
  }
  let result = text ?? ''
  for (const [key, entries] of Object.entries(part))
    for (const [name, entry] of Object.entries(entries as Record<string, JsonRecord>))
      result = edited(file, format, result, key, name, entry)
  return result
}

/**
 * Takes one server's entry out of an agent's file. False when it is not there, or not in a form that we edit. A file that
 * was not there before our first change goes with it.
 */
export function removeServerFromConfig(file: string, format: ConfigFormat, key: string, name: string): boolean {
  try {
    return editAgentFiles(() => {
      const text = readText(file)
      const config = readConfig(file, format)
      if (text === undefined || !Object.hasOwn(serversIn(config, format, key), name)) return false
      if (format === 'json') deleteNestedKey(config, key, name)
      const rest = format === 'json' ? withoutEmptied(config, text, key) : undefined
      const left = rest ? editJson(text, rest) : edited(file, format, text, key, name, null)
      if (!existsSync(backupOf(file)) && /^\s*(?:\{\s*\})?\s*$/.test(left)) removeFile(file)
      else replaceSafely(file, left)
      return true
    })
  } catch (error) {
    if (error instanceof ConfigUnreadable) return false
    throw error
  }
}

function edited(
  file: string,
  format: ConfigFormat,
  text: string,
  key: string,
  name: string,
  entry: JsonRecord | null,
): string {
  const isList = format === 'yaml-list'
  // With nothing but a server in it the agent would refuse the file.
  if (isList && text.trim() === '') throw new ConfigUnreadable(file, 'still to be written by its agent')
  if (isList || format === 'yaml') {
    const result = editYaml(text, { key, name, isList }, entry)
    if ('refused' in result) throw new ConfigUnreadable(file, result.refused)
    return result.text
  }
  readToml(file, text)
  const result = editToml(text, key, name, entry)
  if (result !== undefined) return result
  throw new ConfigUnreadable(
    file,
    `TOML whose ${key}: entry ${name} has no table of its own, which this app does not edit`,
  )
}

function readToml(file: string, text: string): JsonRecord {
  try {
    return parseToml(text)
  } catch (error) {
    const message = (error as Error).message.split('\n')[0]!.slice(0, 120)
    throw new ConfigUnreadable(file, `TOML that does not read (${message})`)
  }
}

/** The maps that stood in the file only for our entry go with it. */
function withoutEmptied(json: JsonRecord, text: string, key: string): JsonRecord {
  const path = key.split('.')
  const map = getNestedValue(json, key)
  if (!isRecord(map) || Object.keys(map).length || stoodEmpty(text, path)) return json
  const above = path.slice(0, -1).join('.')
  const last = path.at(-1)!
  if (!above) {
    const { [last]: _, ...rest } = json
    return rest
  }
  deleteNestedKey(json, above, last)
  return withoutEmptied(json, text, above)
}

/** Replaces the file, after a copy of it as it was before our first change. */
function writeSafely(file: string, text: string): void {
  if (readText(file) === text) return
  const backup = backupOf(file)
  const isFirst = existsSync(file) && !existsSync(backup)
  if (isFirst) copyFileSync(file, backup, constants.COPYFILE_EXCL)
  try {
    replaceSafely(file, text)
  } catch (error) {
    // The file may be another one by the time of our first change.
    if (isFirst) rmSync(backup, { force: true })
    throw error
  }
}

function replaceSafely(file: string, text: string): void {
  writeAtomic(file, text, { temporaryEnd: `.velloran-${process.pid}-${Date.now()}.tmp`, rename: renameOver })
}

function backupOf(file: string): string {
  return `${file}.before-velloran`
}

/** Takes away the copy of an agent's file as it was before our first change. */
export function dropBackup(file: string): void {
  rmSync(backupOf(file), { force: true })
}

/** An agent's file that we would damage by changing it. It stays as it is, and the person hears why. */
export class ConfigUnreadable extends Error {
  override name = 'ConfigUnreadable'
  file: string

  constructor(file: string, why: string) {
    super(`not added: ${file} is ${why}; add Velloran there by hand`)
    this.file = file
  }
}
