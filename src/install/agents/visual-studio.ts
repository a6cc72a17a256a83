/*
 * Tells where Visual Studio reads MCP servers. Detection looks in the local application data,
 * because the configuration file itself lies directly in the home folder.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { inHome, localApplicationData } from './agent.ts'

export const visualStudio = {
  id: 'visual-studio',
  name: 'Visual Studio',
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.mcp.json'),
      localConfigPath: '.mcp.json',
      detectPaths: [join(localApplicationData(context), 'Microsoft', 'VisualStudio')],
    }),
    configKey: 'servers',
  },
} satisfies Agent
