/*
 * Describes OpenCode: hook events come from the table shared with Kilo Code, and MCP servers stand
 * under `mcp` in `opencode.json`.
 */
import type { Agent } from './agent.ts'
import { inHome, isRemote } from './agent.ts'
import { PLUGIN_EVENTS } from './plugin-events.ts'

export const opencode = {
  id: 'opencode',
  name: 'OpenCode',
  runs: { signs: ['OPENCODE'] },
  hooks: {
    docs: 'https://opencode.ai/docs/plugins',
    events: PLUGIN_EVENTS,
    carries: ['prompt', 'tool'],
    messages: false,
    answer: 'stdout',
    model: 'every',
    windowsShell: 'split',
    leavesUnsaid: true,
    verified: '2026-11-03, in OpenCode 1.19.5; to be checked: Windows',
  },
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.config', 'opencode', 'opencode.json'),
      localConfigPath: 'opencode.json',
      detectPaths: [inHome(context, '.config', 'opencode')],
    }),
    configKey: 'mcp',
    // Program and arguments go into one list: `npx` with `['-y', 'x']` becomes `['npx', '-y',
    // 'x']`. Headers are left out when there are none.
    transformConfig: (_name, entry) =>
      isRemote(entry)
        ? { type: 'remote', url: entry.url, enabled: true, ...(entry.headers && { headers: entry.headers }) }
        : {
            type: 'local',
            command: [entry.command, ...(entry.args ?? [])],
            enabled: true,
            environment: entry.env ?? {},
          },
    // Splits that list again, the first item being the program and the rest its arguments. An
    // entry that isn't `local` with a list is read as a remote one.
    general: ({ type, command, environment, url, headers }) =>
      type === 'local' && Array.isArray(command)
        ? { command: command[0], args: command.slice(1), env: environment }
        : { url, headers },
  },
} satisfies Agent
