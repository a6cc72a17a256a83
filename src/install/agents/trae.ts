/*
 * Maps Trae's hook events to the general kinds and places them in `.trae/hooks.json`, with
 * `version: 1` given for the top of the file. No event is mapped to `end`.
 */
import type { Agent } from './agent.ts'
import { inHome } from './agent.ts'

export const trae = {
  id: 'trae',
  name: 'Trae',
  hooks: {
    docs: 'https://docs.trae.ai',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
    },
    carries: ['start', 'prompt'],
    messages: false,
    answer: 'stdout',
    model: 'none',
    windowsShell: 'powershell',
    leavesUnsaid: true,
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  hookFile: { dir: context => inHome(context, '.trae'), fileName: 'hooks.json', writer: { top: { version: 1 } } },
} satisfies Agent
