/*
 * Maps Junie's hook events to the general kinds and places its hooks in `.junie/config.json` in
 * the home folder. The `tool` kind comes from `PreToolUse`, so it is told before the tool runs.
 */
import type { Agent } from './agent.ts'
import { inHome } from './agent.ts'

export const junie = {
  id: 'junie',
  name: 'JetBrains Junie',
  hooks: {
    docs: 'https://junie.jetbrains.com/docs',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PreToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'cmd',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  hookFile: { dir: context => inHome(context, '.junie'), fileName: 'config.json' },
} satisfies Agent
