import { homedir } from 'node:os'
import { join } from 'node:path'
import { localDataFolder, settingsFolder } from '../../base/program-folders.ts'

/** All that is known of an AI agent. Each has a file of its own here, and its places in the lists of `agents.ts`. */
export type Agent = {
  id: string
  name: string
  /** The variables that it gives to what it runs. Any one of the signs tells. */
  runs?: { signs: readonly string[]; models?: readonly string[]; session?: string }
  hooks?: AgentHooks
  /** Where its hooks lie when they have the form of Claude Code's; any other form has its writer in `plovertack`. */
  hookFile?: HookFile
  mcp?: AgentMcp
}

/** What happens in an agent, in the words of our hook library. */
export type HookKind = 'start' | 'prompt' | 'tool' | 'edit' | 'notify' | 'stop' | 'end' | 'model'

/** The form in which an agent reads a hook's answer. */
type AnswerStyle = 'claude' | 'claude-json' | 'copilot' | 'cursor' | 'hermes' | 'antigravity' | 'stdout' | 'none'

/** What reads a command line: a shell, either of two, or the agent itself, which splits it into words. */
export type Shell = 'bash' | 'cmd' | 'powershell' | 'split' | 'win-any'

export type AgentHooks = {
  docs: string
  /** By the agent's own names, in the order in which their entries are written. */
  events: Readonly<Record<string, HookKind>>
  /** Patterns of tool names that are written with an event's entry. */
  matchers?: Readonly<Record<string, string>>
  /** The kinds of event at which the agent passes an answer on to its model. */
  carries: readonly HookKind[]
  /** Whether the agent shows an answer's message to the person. */
  messages: boolean
  answer: AnswerStyle
  /** Which payloads tell the model's name. */
  model: 'every' | 'start' | 'switch' | 'none'
  /** How the agent runs a hook on Windows. */
  windowsShell: Shell
  /** How long a hook may take when the session ends, where the agent waits for it less than at other times. */
  endMs?: number
  /** The agent says when its work is done, and mostly nothing when it ends. */
  leavesUnsaid?: true
  /** Whether the agent's settings take addresses in place of commands. */
  http?: true
  /** What a person does in an agent that runs no hook unasked, and may not say so. */
  toTrust?: string
  /** When this was last checked, and against what. */
  verified: string
}

export type HookFile = {
  dir(context: HarnessContext): string
  fileName: string
  /** Unless its folder's existence tells. */
  present?(context: HarnessContext): boolean
  writer?: HookWriter
}

/** One event of an agent. The matcher is a pattern of tool names that is written with the entry. */
export type HarnessEvent = { theirs: string; ours: HookKind; matcher?: string }

/** What sets an agent's settings apart from those of Claude Code, whose layout they have. */
export type HookWriter = {
  /** Where the lists of events lie: "hooks", or empty for the file's top level. */
  key?: string
  /** What a new file begins with. */
  top?: Record<string, unknown>
  /** What the agent wants in each command entry besides, or otherwise. */
  extra?(event: HarnessEvent, context: HarnessContext, line: (shell: Shell) => string): Record<string, unknown>
  /** Unless it reads time-outs in seconds. */
  timeoutUnit?: 'ms'
}

/** In a `yaml-list` the servers are no mapping: each of them says its name. */
export type ConfigFormat = 'json' | 'toml' | 'yaml' | 'yaml-list'

/** Where an AI agent keeps its MCP servers, and in which form it wants an entry. */
export type AgentMcp = {
  /** What it is called among MCP clients, unless as everywhere. */
  id?: string
  places(context: HarnessContext): McpPlaces
  /** Where the servers lie in the file, with dots between the keys; "mcpServers" when absent. */
  configKey?: string
  /** The same in a project's file, where it differs. */
  localConfigKey?: string
  /** JSON when absent. */
  format?: ConfigFormat
  /** All of them when absent. */
  transports?: McpTransport[]
  unsupportedTransportMsg?: string
  /** Without one the entry is written as it is. */
  transformConfig?: EntryForm
  /** The way back, where the entry's members have other names. */
  general?: GeneralForm
}

export type McpTransport = 'stdio' | 'sse' | 'http'

export type McpPlaces = {
  /** The file that holds for the whole user. */
  globalConfigPath: string
  /** The file of a project, in it. Told, never written. */
  localConfigPath?: string
  /** Any one of them shows that the agent is installed. */
  detectPaths: string[]
}

type Members = Record<string, unknown>

/** An MCP server that the agent starts, or one that it calls. */
export type McpEntry = CommandEntry | RemoteEntry
type CommandEntry = { command: string; args?: string[]; env?: Record<string, string> }
type RemoteEntry = { url: string; type?: string; headers?: Record<string, string> }

/** Reshapes an entry for one agent, whose project files may want it otherwise. */
export type EntryForm = (name: string, entry: McpEntry, inProject?: boolean) => Members

/** Reads an agent's own entry in the general form, for lists. */
export type GeneralForm = (entry: Members) => Members

export function isRemote(entry: McpEntry): entry is RemoteEntry {
  return 'url' in entry && !!entry.url
}

export function filled(name: string, values: Record<string, string> | undefined): Members {
  return values && Object.keys(values).length ? { [name]: values } : {}
}

/** Where agents' configuration files are looked for. */
export type HarnessContext = { home: string; platform: string; env: Record<string, string | undefined> }

/** The given context, with what it lacks taken from this process. */
export function defaultContext(given: Partial<HarnessContext> = {}): HarnessContext {
  return {
    home: given.home ?? homedir(),
    platform: given.platform ?? process.platform,
    env: given.env ?? process.env,
  }
}

export function inHome(context: HarnessContext, ...parts: string[]): string {
  return join(context.home, ...parts)
}

/** The folder that the agent's own variable names, or else the usual one in the home folder. */
export function homeOr(context: HarnessContext, variable: string, ...parts: string[]): string {
  return context.env[variable] || inHome(context, ...parts)
}

export function appData({ env, home }: HarnessContext): string {
  return settingsFolder('win32', env, home)
}

export function localAppData({ env, home }: HarnessContext): string {
  return localDataFolder(env, home)
}

/** Where programs of this system keep a person's settings. */
export function applicationData({ home, platform, env }: HarnessContext): string {
  return settingsFolder(platform, env, home)
}

export function localApplicationData(context: HarnessContext): string {
  return context.platform === 'win32' ? localAppData(context) : applicationData(context)
}

/** On Windows some agents run a command in another shell unless it is named. */
export const namedShell: HookWriter['extra'] = (_event, { platform }) =>
  platform === 'win32' ? { shell: 'powershell' } : {}
