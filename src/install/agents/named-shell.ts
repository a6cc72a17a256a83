import type { HookWriter } from './agent.ts'

/** On Windows some agents run a command in another shell unless it is named. */
export const namedShell: HookWriter['extra'] = (_event, { platform }) =>
  platform === 'win32' ? { shell: 'powershell' } : {}
