import type { Agent } from './agent.ts'
import { filled, inHome, isRemote } from './agent.ts'

export const continueDev = {
  id: 'continue',
  name: 'Continue',
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.continue', 'config.yaml'),
      detectPaths: [inHome(context, '.continue')],
    }),
    format: 'yaml-list',
    transformConfig: (name, entry) =>
      isRemote(entry)
        ? {
            name,
            type: entry.type === 'sse' ? 'sse' : 'streamable-http',
            url: entry.url,
            ...(entry.headers && { requestOptions: { headers: entry.headers } }),
          }
        : { name, command: entry.command, args: entry.args ?? [], ...filled('env', entry.env) },
  },
} satisfies Agent
