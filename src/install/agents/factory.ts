/*
 * Describes Factory Droid by its hooks alone: six event names are mapped to the general kinds,
 * with answers given as `claude-json` and commands on Windows written for `cmd`.
 */
import type { Agent } from './agent.ts'

export const factory = {
  id: 'factory',
  name: 'Factory Droid',
  hooks: {
    docs: 'https://docs.factory.ai/reference/hooks-reference',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'cmd',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
} satisfies Agent
