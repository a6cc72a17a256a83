/*
 * Describes Cursor as data checked against `Agent`: its hook events are mapped to the program's
 * general kinds, and its MCP servers are placed under `.cursor`.
 */
import type { Agent } from './agent.ts'
import { filled, inHome, isRemote } from './agent.ts'

export const cursor = {
  id: 'cursor',
  name: 'Cursor',
  runs: { signs: ['CURSOR_AGENT'] },
  hooks: {
    docs: 'https://cursor.com/docs/agent/hooks',
    events: {
      sessionStart: 'start',
      beforeSubmitPrompt: 'prompt',
      postToolUse: 'tool',
      afterFileEdit: 'edit',
      stop: 'stop',
      sessionEnd: 'end',
    },
    carries: ['start', 'tool'],
    messages: false,
    answer: 'cursor',
    model: 'every',
    windowsShell: 'powershell',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.cursor', 'mcp.json'),
      localConfigPath: '.cursor/mcp.json',
      detectPaths: [inHome(context, '.cursor')],
    }),
    // A remote entry keeps only its address and any non-empty headers, so a `type` such as `sse`
    // is dropped; a command entry passes unchanged.
    transformConfig: (_name, entry) =>
      isRemote(entry) ? { url: entry.url, ...filled('headers', entry.headers) } : entry,
  },
} satisfies Agent
