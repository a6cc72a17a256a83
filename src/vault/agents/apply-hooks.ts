import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import {
  filesLookedFor,
  type HarnessContext,
  type HookOutcome,
  type HookStatus,
  type HookTarget,
  install,
  readText,
  remove,
  status,
} from '../plovertack/index.ts'
import { claudeManaged, hooksManagedAway, httpRefused } from './managed-settings.ts'

/** The word that ends every hook command of ours. */
const HOOK_MARK = '--velloran-hook'
/** What every address of ours holds that a hook calls. */
const HOOK_URL_PART = '/v1/hook/'

const MARKS = { mark: HOOK_MARK, urlMark: HOOK_URL_PART }
const NO_COMMAND = 'no `quarn` on this machine for a command hook to run'

/** What hooks run, and where the background service answers them. */
type HookWays = { command: string[]; door?: { port: number; key: string } }
type ApplyOptions = {
  only?: string[]
  /** Not even an agent that could call the service does so. */
  forceCommand?: boolean
  managed?: Record<string, unknown> | null
}

export type HookRow = Omit<HookOutcome, 'harness'> & { client: string }
export type HookStatusRow = Omit<HookStatus, 'harness'> & {
  client: string
  mode?: 'command' | 'http'
  /** What the hooks run is not there any more. */
  programGone?: true
}

/** Writes our hooks into the files of every agent on this machine; without ways it takes them out. */
export function applyHooks(home: string, ways: HookWays | null, options: ApplyOptions = {}): HookRow[] {
  const { only, forceCommand, managed = null } = options
  const where = { ...(only && { only }), context: contextOf(home) }
  if (!ways) {
    // What wrote the hooks may have lacked variables that this process has: they may lie in the agents' usual places.
    const usual = remove(MARKS, { ...where, context: { ...where.context, env: {} } })
    return remove(MARKS, where).map((outcome, at) => rowOf(outcome.outcome === 'kept' ? usual[at]! : outcome))
  }
  const { command, door } = ways
  const isHttp = door !== undefined && !forceCommand && !httpRefused(managed, door.port)
  if (command.length === 0 && !isHttp) {
    return status(MARKS, where).map(({ harness: client, name, file, present }) => ({
      ...{ client, name, file },
      ...(present ? { outcome: 'skipped' as const, note: NO_COMMAND } : { outcome: 'absent' as const }),
    }))
  }
  const target: HookTarget = {
    command: command.length > 0 ? [...command, 'hook'] : [],
    ...MARKS,
    ...(isHttp && { http: (client, event) => addressFor(door, client, event) }),
  }
  return install(target, where).map(rowOf)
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

/** At its start Claude Code runs a command even so: nothing may answer at the service's address yet. */
function addressFor({ port, key }: { port: number; key: string }, client: string, event: string): string | undefined {
  if (client !== 'claude-code' || event === 'SessionStart') return undefined
  return `http://127.0.0.1:${port}${HOOK_URL_PART}${key}/${client}/${event}`
}

/** The agents' own variables tell of the person who runs this, and of no other home folder. */
function contextOf(home: string): HarnessContext {
  return { home, platform: process.platform, env: home === homedir() ? process.env : {} }
}

function rowOf({ harness: client, ...row }: HookOutcome): HookRow {
  return { client, ...row }
}
