/*
 * Describes Kilo Code, which takes its hook events from the table it shares with OpenCode; a
 * change there reaches both agents.
 */
import type { Agent } from './agent.ts'
import { PLUGIN_EVENTS } from './plugin-events.ts'

export const kilo = {
  id: 'kilo',
  name: 'Kilo Code',
  runs: { signs: ['KILO'] },
  hooks: {
    docs: 'https://kilo.ai/docs',
    events: PLUGIN_EVENTS,
    carries: ['prompt', 'tool'],
    messages: false,
    answer: 'stdout',
    model: 'every',
    windowsShell: 'split',
    leavesUnsaid: true,
    verified: '2026-11-03, in Kilo Code 7.7.9; to be checked: Windows',
  },
} satisfies Agent
