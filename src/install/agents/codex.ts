import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { filled, homeOr, inHome, isRemote } from './agent.ts'

/** The events whose answers never reach the model: Codex warns of a limit for them at each run. */
const SILENT = ['Stop', 'SessionEnd']
/** What Codex gives a hook when a session ends; it warns of any other number. */
const SESSION_END_SECONDS = 3

export const codex = {
  id: 'codex',
  name: 'Codex',
  runs: { signs: ['CODEX_SANDBOX', 'CODEX_THREAD_ID'], session: 'CODEX_THREAD_ID' },
  hooks: {
    docs: 'https://developers.openai.com/codex/hooks',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'every',
    windowsShell: 'cmd',
    // It ends every hook three seconds after its session ended.
    endMs: 2500,
    leavesUnsaid: true,
    toTrust: 'start `codex` in a terminal and choose "Trust all"',
    verified: '2026-11-03, in Codex 0.177.4; to be checked: Windows',
  },
  hookFile: {
    dir: context => homeOr(context, 'CODEX_HOME', '.codex'),
    fileName: 'hooks.json',
    writer: {
      extra: (event, context, line) => ({
        ...(event.theirs === 'SessionEnd' && { timeout: SESSION_END_SECONDS }),
        ...(!SILENT.includes(event.theirs) && { additionalContextLimit: 3000 }),
        ...(context.platform === 'win32' && { commandWindows: line('cmd') }),
      }),
    },
  },
  mcp: {
    places: context => ({
      globalConfigPath: join(homeOr(context, 'CODEX_HOME', '.codex'), 'config.toml'),
      localConfigPath: '.codex/config.toml',
      detectPaths: [inHome(context, '.codex')],
    }),
    configKey: 'mcp_servers',
    format: 'toml',
    transformConfig: (_name, entry) =>
      isRemote(entry)
        ? { type: entry.type ?? 'http', url: entry.url, ...filled('http_headers', entry.headers) }
        : { command: entry.command, args: entry.args ?? [], ...(entry.env && { env: entry.env }) },
  },
} satisfies Agent
