/*
 * Tells where Windsurf keeps its MCP servers; it has a global file and names none for a project.
 */
import type { Agent } from './agent.ts'
import { inHome } from './agent.ts'

export const windsurf = {
  id: 'windsurf',
  name: 'Windsurf',
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.codeium', 'windsurf', 'mcp_config.json'),
      detectPaths: [inHome(context, '.codeium', 'windsurf')],
    }),
  },
} satisfies Agent
