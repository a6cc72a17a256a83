/*
 * Describes Zed, which keeps MCP servers as `context_servers` in its general settings file, for
 * the user or for a project.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData, type HarnessContext, inHome, isRemote } from './agent.ts'

const folder = (context: HarnessContext) =>
  context.platform === 'win32' ? join(applicationData(context), 'Zed') : inHome(context, '.config', 'zed')

export const zed = {
  id: 'zed',
  name: 'Zed',
  mcp: {
    places: context => ({
      globalConfigPath: join(folder(context), 'settings.json'),
      localConfigPath: '.zed/settings.json',
      detectPaths: [folder(context)],
    }),
    configKey: 'context_servers',
    // Each entry is marked `custom`. A remote one without a type is written as `http`, and absent
    // lists or maps become empty ones.
    transformConfig: (_name, entry) =>
      isRemote(entry)
        ? { source: 'custom', type: entry.type ?? 'http', url: entry.url, headers: entry.headers ?? {} }
        : { source: 'custom', command: entry.command, args: entry.args ?? [], env: entry.env ?? {} },
    // Zed's field names are the general ones already, so this only drops the others, such as
    // `source`.
    general: ({ command, args, url, env, type }) => ({ command, args, url, env, type }),
  },
} satisfies Agent
