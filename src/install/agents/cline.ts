import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { applicationData, type EntryForm, filled, type GeneralForm, type HarnessContext, isRemote } from './agent.ts'

const folder = (context: HarnessContext) =>
  join(applicationData(context), 'Code', 'User', 'globalStorage', 'saoudrizwan.claude-dev')

export const clineForm: EntryForm = (_name, entry) =>
  isRemote(entry)
    ? {
        url: entry.url,
        type: entry.type === 'sse' ? 'sse' : 'streamableHttp',
        disabled: false,
        ...filled('headers', entry.headers),
      }
    : { command: entry.command, args: entry.args ?? [], disabled: false, ...filled('env', entry.env) }

export const clineGeneral: GeneralForm = ({ command, args, url, headers, env, disabled }) => ({
  command,
  args,
  url,
  headers,
  env,
  disabled,
})

export const cline = {
  id: 'cline',
  name: 'Cline (VS Code)',
  mcp: {
    places: context => ({
      globalConfigPath: join(folder(context), 'settings', 'cline_mcp_settings.json'),
      detectPaths: [folder(context)],
    }),
    transformConfig: clineForm,
    general: clineGeneral,
  },
} satisfies Agent
