/*
 * Describes Goose, which keeps MCP servers as `extensions` in a YAML file whose place depends on
 * the platform. `transformConfig` writes an entry in Goose's own terms, and `general` turns such
 * an entry back for lists, so the two must change together.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData, type HarnessContext, inHome, isRemote } from './agent.ts'

function configFile(context: HarnessContext): string {
  if (context.platform === 'win32') return join(applicationData(context), 'Block', 'goose', 'config', 'config.yaml')
  if (context.platform === 'darwin') return inHome(context, '.config', 'goose', 'config.yaml')
  return join(applicationData(context), 'goose', 'config.yaml')
}

export const goose = {
  id: 'goose',
  name: 'Goose',
  hooks: {
    docs: 'https://block.github.io/goose/docs',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      AfterFileEdit: 'edit',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: [],
    messages: false,
    answer: 'none',
    model: 'none',
    windowsShell: 'bash',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  mcp: {
    places: context => ({
      globalConfigPath: configFile(context),
      detectPaths: [configFile(context)],
    }),
    configKey: 'extensions',
    format: 'yaml',
    // Every remote type except `sse`, a missing one included, becomes `streamable_http`. Absent
    // arguments, headers and variables are written as empty values.
    transformConfig: (name, entry) =>
      isRemote(entry)
        ? {
            name,
            description: '',
            type: entry.type === 'sse' ? 'sse' : 'streamable_http',
            uri: entry.url,
            headers: entry.headers ?? {},
            enabled: true,
            timeout: 300,
          }
        : {
            name,
            description: '',
            cmd: entry.command,
            args: entry.args ?? [],
            enabled: true,
            envs: entry.env ?? {},
            type: 'stdio',
            timeout: 300,
          },
    // Undoes the renaming: `cmd` is read as `command`, `uri` as `url` and `envs` as `env`.
    // `streamable_http` comes back as `http`, while `stdio` gives no type, as the command already
    // tells.
    general: ({ cmd, args, uri, envs, type }) => ({
      command: cmd,
      args,
      url: uri,
      env: envs,
      type: type === 'streamable_http' ? 'http' : type === 'sse' ? 'sse' : undefined,
    }),
  },
} satisfies Agent
