import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData } from './agent.ts'

export const claudeDesktop = {
  id: 'claude-desktop',
  name: 'Claude Desktop',
  mcp: {
    places: context => ({
      globalConfigPath: join(applicationData(context), 'Claude', 'claude_desktop_config.json'),
      detectPaths: [join(applicationData(context), 'Claude')],
    }),
    transports: ['stdio'],
    unsupportedTransportMsg:
      'Claude Desktop only supports stdio servers via config. Add remote servers through Settings → Connectors.',
  },
} satisfies Agent
