/*
 * Turns one general MCP entry into the shape that each agent's settings expect, and reads such
 * shapes back for lists. Apart from one early return for project files, each form first asks
 * isRemote whether the entry has an address or a command, then renames keys and fills in defaults.
 * normalizeServerConfig goes the other way, choosing by agent id. Both directions leave out
 * members without a value, through filled and present.
 */
import { isObj, type JsonRecord } from '../vault/plovertack/json-file.ts'

/** An MCP server that the agent starts, or one that it calls. */
export type McpEntry = CommandEntry | RemoteEntry
type CommandEntry = { command: string; args?: string[]; env?: Record<string, string> }
/**
 * The type is free text. Some forms pass it on with http as the default, some only tell sse from
 * the rest, and others drop it.
 */
type RemoteEntry = { url: string; type?: string; headers?: Record<string, string> }

/** Reshapes an entry for one agent, whose project files may want it otherwise. */
export type EntryForm = (name: string, entry: McpEntry, inProject?: boolean) => JsonRecord

/**
 * A command entry is returned as the same object, so missing args stay missing here.
 */
export const cursorForm: EntryForm = (_name, entry) =>
  isRemote(entry) ? { url: entry.url, ...filled('headers', entry.headers) } : entry

/**
 * An env that is given but empty is still written, whereas empty headers are left out.
 */
export const codexForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? { type: entry.type ?? 'http', url: entry.url, ...filled('http_headers', entry.headers) }
    : { command: entry.command, args: entry.args ?? [], ...(entry.env && { env: entry.env }) }

export const zedForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? { source: 'custom', type: entry.type ?? 'http', url: entry.url, headers: entry.headers ?? {} }
    : { source: 'custom', command: entry.command, args: entry.args ?? [], env: entry.env ?? {} }

/**
 * Program and arguments share one array: command "x" with args ["a", "b"] becomes ["x", "a", "b"].
 */
export const opencodeForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? { type: 'remote', url: entry.url, enabled: true, ...(entry.headers && { headers: entry.headers }) }
    : {
        type: 'local',
        command: [entry.command, ...(entry.args ?? [])],
        enabled: true,
        environment: entry.env ?? {},
      }

/**
 * Any type but sse, a missing one included, becomes streamableHttp.
 */
export const clineForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? {
        url: entry.url,
        type: entry.type === 'sse' ? 'sse' : 'streamableHttp',
        disabled: false,
        ...filled('headers', entry.headers),
      }
    : { command: entry.command, args: entry.args ?? [], disabled: false, ...filled('env', entry.env) }

export const antigravityForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? { serverUrl: entry.url, ...filled('headers', entry.headers) }
    : { command: entry.command, args: entry.args ?? [], ...filled('env', entry.env) }

/**
 * The name is repeated inside the entry. The order of keys shows in a new file, which a test
 * compares as text.
 */
export const gooseForm: EntryForm = (name, entry) =>
  isRemote(entry)
    ? {
        name,
        description: '',
        type: entry.type === 'sse' ? 'sse' : 'streamable_http',
        uri: entry.url,
        headers: entry.headers ?? {},
        enabled: true,
        timeout: 300,
      }
    : {
        name,
        description: '',
        cmd: entry.command,
        args: entry.args ?? [],
        enabled: true,
        envs: entry.env ?? {},
        type: 'stdio',
        timeout: 300,
      }

/**
 * The name stands inside the entry because this agent's servers form a list and have no key to
 * carry it.
 */
export const continueForm: EntryForm = (name, entry) =>
  isRemote(entry)
    ? {
        name,
        type: entry.type === 'sse' ? 'sse' : 'streamable-http',
        url: entry.url,
        ...(entry.headers && { requestOptions: { headers: entry.headers } }),
      }
    : { name, command: entry.command, args: entry.args ?? [], ...filled('env', entry.env) }

export const copilotForm: EntryForm = (_name, entry, inProject) => {
  // Project files take the general entry unchanged; putEntry in connect-agents.ts passes false and
  // so gets the fuller form.
  if (inProject) return entry
  return isRemote(entry)
    ? { type: entry.type ?? 'http', url: entry.url, tools: ['*'], ...filled('headers', entry.headers) }
    : { type: 'stdio', command: entry.command, args: entry.args ?? [], tools: ['*'], ...filled('env', entry.env) }
}

/** An agent's own entry in the general form, for lists. */
export function normalizeServerConfig(agentId: string, entry: unknown): JsonRecord {
  if (!isObj(entry)) return {}
  const { command, args, url, headers, env, type } = entry
  switch (agentId) {
    case 'goose': {
      // A type outside this table, such as stdio, gives undefined, and present then drops it.
      const types: JsonRecord = { sse: 'sse', streamable_http: 'http' }
      return present({ command: entry.cmd, args, url: entry.uri, env: entry.envs, type: types[String(type)] })
    }
    case 'zed':
      return present({ command, args, url, env, type })
    case 'opencode':
      // Undoes the joined array: ["x", "a", "b"] gives command "x" and args ["a", "b"].
      return type === 'local' && Array.isArray(command)
        ? present({ command: command[0], args: command.slice(1), env: entry.environment })
        : present({ url, headers })
    case 'antigravity':
      return present({ command, args, url: entry.serverUrl ?? url, headers, env })
    case 'cline':
    case 'cline-cli':
      return present({ command, args, url, headers, env, disabled: entry.disabled })
    default:
      return present({ command, args, url, headers, env, type })
  }
}

function isRemote(entry: McpEntry): entry is RemoteEntry {
  // An empty url counts as none.
  return 'url' in entry && !!entry.url
}

function filled(name: string, values: Record<string, string> | undefined): JsonRecord {
  // Spreading the empty record adds no key, so callers need no condition of their own.
  return values && Object.keys(values).length ? { [name]: values } : {}
}

function present(members: JsonRecord): JsonRecord {
  // Only undefined is dropped; a value such as disabled: false stays.
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined))
}
