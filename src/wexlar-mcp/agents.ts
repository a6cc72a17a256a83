import { join } from 'node:path'
import { settingsFolder } from '../base/program-folders.ts'
import { defaultContext, type HarnessContext } from '../vault/plovertack/harness-context.ts'
import {
  antigravityForm,
  clineForm,
  codexForm,
  continueForm,
  copilotForm,
  cursorForm,
  type EntryForm,
  gooseForm,
  opencodeForm,
  zedForm,
} from './entry-forms.ts'

/** In a `yaml-list` the servers are no mapping: each of them says its name. */
export type ConfigFormat = 'json' | 'toml' | 'yaml' | 'yaml-list'

/** Where an AI agent keeps its MCP servers, and in which form it wants an entry. */
export type McpAgent = {
  id: string
  displayName: string
  /** The file that holds for the whole user. */
  globalConfigPath: string
  /** The file of a project, in it. Told, never written. */
  localConfigPath?: string
  /** Any one of them shows that the agent is installed. */
  detectPaths: string[]
  /** Where the servers lie in the file, with dots between the keys. */
  configKey: string
  /** The same in a project's file, where it differs. */
  localConfigKey?: string
  format: ConfigFormat
  transports: ('stdio' | 'sse' | 'http')[]
  unsupportedTransportMsg?: string
  /** Without one the entry is written as it is. */
  transformConfig?: EntryForm
}

/** Every agent that takes MCP servers, in the order of all lists. */
export function agents(context: HarnessContext = defaultContext()): McpAgent[] {
  const { env, platform } = context
  const home = (...parts: string[]) => join(context.home, ...parts)
  const data = (...parts: string[]) => join(applicationData(context), ...parts)
  const vscode = (...parts: string[]) => data('Code', 'User', ...parts)
  const zed = platform === 'win32' ? data('Zed') : home('.config', 'zed')
  const clineHome = env.CLINE_DIR || home('.cline')
  const cline = vscode('globalStorage', 'saoudrizwan.claude-dev')
  const roo = vscode('globalStorage', 'rooveterinaryinc.roo-cline')
  const goose = gooseConfig(context)
  const rows: Row[] = [
    {
      id: 'claude-code',
      displayName: 'Claude Code',
      globalConfigPath: join(env.CLAUDE_CONFIG_DIR || context.home, '.claude.json'),
      localConfigPath: '.mcp.json',
      detectPaths: [env.CLAUDE_CONFIG_DIR || home('.claude')],
    },
    {
      id: 'claude-desktop',
      displayName: 'Claude Desktop',
      globalConfigPath: data('Claude', 'claude_desktop_config.json'),
      detectPaths: [data('Claude')],
      transports: ['stdio'],
      unsupportedTransportMsg:
        'Claude Desktop only supports stdio servers via config. Add remote servers through Settings → Connectors.',
    },
    {
      id: 'cursor',
      displayName: 'Cursor',
      globalConfigPath: home('.cursor', 'mcp.json'),
      localConfigPath: '.cursor/mcp.json',
      detectPaths: [home('.cursor')],
      transformConfig: cursorForm,
    },
    {
      id: 'vscode',
      displayName: 'VS Code',
      globalConfigPath: vscode('mcp.json'),
      localConfigPath: '.vscode/mcp.json',
      detectPaths: [vscode()],
      configKey: 'servers',
    },
    {
      id: 'visual-studio',
      displayName: 'Visual Studio',
      globalConfigPath: home('.mcp.json'),
      localConfigPath: '.mcp.json',
      detectPaths: [join(localApplicationData(context), 'Microsoft', 'VisualStudio')],
      configKey: 'servers',
    },
    {
      id: 'windsurf',
      displayName: 'Windsurf',
      globalConfigPath: home('.codeium', 'windsurf', 'mcp_config.json'),
      detectPaths: [home('.codeium', 'windsurf')],
    },
    {
      id: 'codex',
      displayName: 'Codex',
      globalConfigPath: join(env.CODEX_HOME || home('.codex'), 'config.toml'),
      localConfigPath: '.codex/config.toml',
      detectPaths: [home('.codex')],
      configKey: 'mcp_servers',
      format: 'toml',
      transformConfig: codexForm,
    },
    {
      id: 'zed',
      displayName: 'Zed',
      globalConfigPath: join(zed, 'settings.json'),
      localConfigPath: '.zed/settings.json',
      detectPaths: [zed],
      configKey: 'context_servers',
      transformConfig: zedForm,
    },
    {
      id: 'cline',
      displayName: 'Cline (VS Code)',
      globalConfigPath: join(cline, 'settings', 'cline_mcp_settings.json'),
      detectPaths: [cline],
      transformConfig: clineForm,
    },
    {
      id: 'cline-cli',
      displayName: 'Cline CLI',
      globalConfigPath: join(clineHome, 'data', 'settings', 'cline_mcp_settings.json'),
      detectPaths: [clineHome],
      transformConfig: clineForm,
    },
    {
      id: 'gemini-cli',
      displayName: 'Gemini CLI',
      globalConfigPath: home('.gemini', 'settings.json'),
      localConfigPath: '.gemini/settings.json',
      detectPaths: [home('.gemini')],
    },
    {
      id: 'antigravity',
      displayName: 'Antigravity',
      globalConfigPath: home('.gemini', 'antigravity', 'mcp_config.json'),
      detectPaths: [home('.gemini')],
      transformConfig: antigravityForm,
    },
    {
      id: 'goose',
      displayName: 'Goose',
      globalConfigPath: goose,
      detectPaths: [goose],
      configKey: 'extensions',
      format: 'yaml',
      transformConfig: gooseForm,
    },
    {
      id: 'github-copilot-cli',
      displayName: 'GitHub Copilot CLI',
      globalConfigPath: home('.copilot', 'mcp-config.json'),
      localConfigPath: '.vscode/mcp.json',
      localConfigKey: 'servers',
      detectPaths: [home('.copilot')],
      transformConfig: copilotForm,
    },
    {
      id: 'openclaw',
      displayName: 'OpenClaw',
      globalConfigPath: home('.openclaw', 'openclaw.json'),
      localConfigPath: 'openclaw.config.json',
      detectPaths: [home('.openclaw')],
      configKey: 'mcp.servers',
    },
    {
      id: 'opencode',
      displayName: 'OpenCode',
      globalConfigPath: home('.config', 'opencode', 'opencode.json'),
      localConfigPath: 'opencode.json',
      detectPaths: [home('.config', 'opencode')],
      configKey: 'mcp',
      transformConfig: opencodeForm,
    },
    {
      id: 'mcporter',
      displayName: 'MCPorter',
      globalConfigPath: home('.mcporter', 'mcporter.json'),
      localConfigPath: 'config/mcporter.json',
      detectPaths: [home('.mcporter')],
    },
    {
      id: 'roo-code',
      displayName: 'Roo Code',
      globalConfigPath: join(roo, 'settings', 'mcp_settings.json'),
      localConfigPath: '.roo/mcp.json',
      detectPaths: [roo],
      transformConfig: clineForm,
    },
    {
      id: 'continue',
      displayName: 'Continue',
      globalConfigPath: home('.continue', 'config.yaml'),
      detectPaths: [home('.continue')],
      format: 'yaml-list',
      transformConfig: continueForm,
    },
  ]
  return rows.map(row => ({ configKey: 'mcpServers', format: 'json', transports: ['stdio', 'sse', 'http'], ...row }))
}

/** Most agents have the same key, format and transports. */
type Row = Omit<McpAgent, 'configKey' | 'format' | 'transports'> & Partial<McpAgent>

export const AGENT_IDS: readonly string[] = agents({ home: '', platform: 'linux', env: {} }).map(({ id }) => id)

export function agentById(id: string, context?: HarnessContext): McpAgent | undefined {
  return agents(context).find(agent => agent.id === id)
}

export function applicationData({ home, platform, env }: HarnessContext): string {
  return settingsFolder(platform, env, home)
}

function localApplicationData(context: HarnessContext): string {
  if (context.platform !== 'win32') return applicationData(context)
  return context.env.LOCALAPPDATA || join(context.home, 'AppData', 'Local')
}

function gooseConfig(context: HarnessContext): string {
  if (context.platform === 'win32') return join(applicationData(context), 'Block', 'goose', 'config', 'config.yaml')
  if (context.platform === 'darwin') return join(context.home, '.config', 'goose', 'config.yaml')
  return join(applicationData(context), 'goose', 'config.yaml')
}
