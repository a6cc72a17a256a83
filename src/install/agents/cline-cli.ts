import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { type HarnessContext, homeOr } from './agent.ts'
import { clineForm, clineGeneral } from './cline.ts'

const folder = (context: HarnessContext) => homeOr(context, 'CLINE_DIR', '.cline')

export const clineCli = {
  id: 'cline-cli',
  name: 'Cline CLI',
  mcp: {
    places: context => ({
      globalConfigPath: join(folder(context), 'data', 'settings', 'cline_mcp_settings.json'),
      detectPaths: [folder(context)],
    }),
    transformConfig: clineForm,
    general: clineGeneral,
  },
} satisfies Agent
