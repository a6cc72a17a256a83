/*
 * Tells where OpenClaw keeps its MCP servers. Its project file has another name than the one in
 * the home folder.
 */
import type { Agent } from './agent.ts'
import { inHome } from './agent.ts'

export const openclaw = {
  id: 'openclaw',
  name: 'OpenClaw',
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.openclaw', 'openclaw.json'),
      localConfigPath: 'openclaw.config.json',
      detectPaths: [inHome(context, '.openclaw')],
    }),
    configKey: 'mcp.servers',
  },
} satisfies Agent
