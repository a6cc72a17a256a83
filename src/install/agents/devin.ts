/*
 * Maps Devin's hook events to the general kinds and says which file holds its hooks.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { appData, inHome } from './agent.ts'

export const devin = {
  id: 'devin',
  name: 'Devin',
  hooks: {
    docs: 'https://docs.devin.ai/cli/hooks',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'win-any',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  hookFile: {
    // Windows keeps the folder under the application data, other platforms under `~/.config`, so
    // the path must be worked out from the context at the time of asking.
    dir: context =>
      context.platform === 'win32' ? join(appData(context), 'devin') : inHome(context, '.config', 'devin'),
    fileName: 'config.json',
  },
} satisfies Agent
