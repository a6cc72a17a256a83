import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { filesLookedFor, type HarnessContext, type HookStatus, readText, status } from '../plovertack/index.ts'
import { claudeManaged, hooksManagedAway } from './managed-settings.ts'

/** The word that ends every hook command of ours. */
const HOOK_MARK = '--velloran-hook'
/** What every address of ours holds that a hook calls. */
export const HOOK_URL_PART = '/v1/hook/'

export const MARKS = { mark: HOOK_MARK, urlMark: HOOK_URL_PART }

export type HookStatusRow = Omit<HookStatus, 'harness'> & {
  client: string
  mode?: 'command' | 'http'
  /** What the hooks run is not there any more. */
  programGone?: true
}

/** Which agents are on this machine, and which of them hold our hooks. */
export function hooksStatus(home: string): HookStatusRow[] {
  return status(MARKS, { context: contextOf(home) }).map(({ harness: client, ...row }) => {
    if (!row.installed) return { client, ...row }
    const text = readText(row.file) ?? ''
    const isOff = client === 'claude-code' && hooksManagedAway(claudeManaged())
    return {
      client,
      ...row,
      ...(isOff && { switchedOff: true as const }),
      ...(lacksProgram(text) && { programGone: true as const }),
      mode: text.includes(HOOK_URL_PART) ? 'http' : 'command',
    }
  })
}

/** Our command lines begin with a look for what they run. */
function lacksProgram(text: string): boolean {
  const lines = text.match(/"(?:[^"\\]|\\.)*--velloran-hook"/g) ?? []
  return lines.flatMap(line => filesLookedFor(line.replace(/\\(.)/g, '$1'))).some(file => !existsSync(file))
}

/** Whether any agent calls a service by this key. */
export function isCalledWith(home: string, key: string): boolean {
  return hooksStatus(home).some(({ mode, file }) => mode === 'http' && readText(file)?.includes(HOOK_URL_PART + key))
}

/** The agents' own variables tell of the person who runs this, and of no other home folder. */
export function contextOf(home: string): HarnessContext {
  return { home, platform: process.platform, env: home === homedir() ? process.env : {} }
}
