/*
 * Maps Kiro's hook events to the general kinds. `SessionStart` and `agentSpawn` both lead to
 * `start`, so code that turns the table round must expect two names for one kind.
 */
import type { Agent } from './agent.ts'

export const kiro = {
  id: 'kiro',
  name: 'Kiro',
  hooks: {
    docs: 'https://kiro.dev/docs/hooks',
    events: {
      SessionStart: 'start',
      agentSpawn: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      PostFileSave: 'edit',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'stdout',
    model: 'none',
    windowsShell: 'powershell',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
} satisfies Agent
