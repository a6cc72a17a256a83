/*
 * Maps the event names of Hermes Agent to the general kinds, with the calls before and after the
 * model standing for `prompt` and `stop`. Only `prompt` is listed under `carries`.
 */
import type { Agent } from './agent.ts'

export const hermes = {
  id: 'hermes',
  name: 'Hermes Agent',
  hooks: {
    docs: 'https://hermes-agent.nousresearch.com/docs/user-guide/features/hooks',
    events: {
      on_session_start: 'start',
      pre_llm_call: 'prompt',
      post_tool_call: 'tool',
      post_llm_call: 'stop',
      on_session_end: 'end',
    },
    carries: ['prompt'],
    messages: false,
    answer: 'hermes',
    model: 'every',
    windowsShell: 'split',
    toTrust: 'start `hermes chat` and approve each hook that it asks about',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
} satisfies Agent
