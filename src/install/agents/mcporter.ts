/*
 * Tells where MCPorter keeps its MCP servers; entries need no reshaping, and its home folder
 * serves for detection.
 */
import type { Agent } from './agent.ts'
import { inHome } from './agent.ts'

export const mcporter = {
  id: 'mcporter',
  name: 'MCPorter',
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.mcporter', 'mcporter.json'),
      localConfigPath: 'config/mcporter.json',
      detectPaths: [inHome(context, '.mcporter')],
    }),
  },
} satisfies Agent
