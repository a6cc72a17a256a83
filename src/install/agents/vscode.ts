/*
 * Tells where VS Code reads MCP servers: under `servers`, in the user's folder or the project's
 * `.vscode`. The user's folder also serves for detection.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData } from './agent.ts'

export const vscode = {
  id: 'vscode',
  name: 'VS Code',
  mcp: {
    places: context => ({
      globalConfigPath: join(applicationData(context), 'Code', 'User', 'mcp.json'),
      localConfigPath: '.vscode/mcp.json',
      detectPaths: [join(applicationData(context), 'Code', 'User')],
    }),
    configKey: 'servers',
  },
} satisfies Agent
