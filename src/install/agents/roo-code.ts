/*
 * Tells where the Roo Code extension of VS Code keeps its MCP servers, and reshapes entries with
 * the form it shares with Cline.
 */
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData, type HarnessContext } from './agent.ts'
import { clineForm } from './cline.ts'

/**
 * The extension's own storage folder serves both for detection and as the parent of its settings.
 */
const folder = (context: HarnessContext) =>
  join(applicationData(context), 'Code', 'User', 'globalStorage', 'rooveterinaryinc.roo-cline')

export const rooCode = {
  id: 'roo-code',
  name: 'Roo Code',
  mcp: {
    places: context => ({
      globalConfigPath: join(folder(context), 'settings', 'mcp_settings.json'),
      localConfigPath: '.roo/mcp.json',
      detectPaths: [folder(context)],
    }),
    transformConfig: clineForm,
  },
} satisfies Agent
