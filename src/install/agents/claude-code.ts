import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { homeOr, namedShell } from './agent.ts'

export const claudeCode = {
  id: 'claude-code',
  name: 'Claude Code',
  runs: {
    signs: ['CLAUDECODE'],
    models: ['CLAUDE_CODE_MODEL', 'ANTHROPIC_MODEL'],
    session: 'CLAUDE_CODE_SESSION_ID',
  },
  hooks: {
    docs: 'https://code.claude.com/docs/en/hooks',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
      PostModelSwitch: 'model',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude',
    model: 'start',
    windowsShell: 'powershell',
    http: true,
    verified: '2026-11-03, in Claude Code 2.1.358; to be checked: Windows',
  },
  hookFile: {
    dir: context => homeOr(context, 'CLAUDE_CONFIG_DIR', '.claude'),
    fileName: 'settings.json',
    writer: { extra: namedShell },
  },
  mcp: {
    places: context => ({
      globalConfigPath: join(context.env.CLAUDE_CONFIG_DIR || context.home, '.claude.json'),
      localConfigPath: '.mcp.json',
      detectPaths: [homeOr(context, 'CLAUDE_CONFIG_DIR', '.claude')],
    }),
  },
} satisfies Agent
