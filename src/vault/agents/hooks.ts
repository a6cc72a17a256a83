import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { readJsonOr } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { stableRun } from '../../install/appimage-shims.ts'
import { installedQuarn } from '../../install/installed-quarn.ts'
import { needsRunAsScript, RUN_AS_SCRIPT } from '../../install/run-as-script.ts'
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
import { serviceRescan } from '../service-calls/ask-service.ts'
import { hooksState, saveHooksState } from './hooks-state.ts'

type HooksOptions = { home?: string; port?: number }

type HooksInfo = { ok: true; off: boolean; clients: HookStatusRow[]; port: number | null }
/** `results` tell what was done to each agent's files. */
export type HooksDone = HooksInfo & { results?: HookRow[] }

const NO_WAY =
  'no way for a hook to reach this machine yet: start the service (`quarn service start`) or install the CLI'

/** Writes our hooks into the agents' files, unless the person switched them off. */
export function hooksInstall(cliScript: string | null, options: HooksOptions = {}): HooksDone | Refused {
  const { home = homedir() } = options
  const { key, off, port: kept } = hooksState()
  const port = options.port ?? kept
  if (off) return { ok: true, off, clients: hooksStatus(home), port }
  const command = hookCommand(cliScript)
  if (!command && port === null) return refused(NO_WAY)
  // While the service is stopped, anybody on this computer may listen at its port: it is called only where nothing can be run.
  const results = applyHooks(
    home,
    { command: command ?? [], ...(port !== null && { door: { port, key } }) },
    { forceCommand: command !== null, managed: claudeManaged() },
  )
  return { ok: true, off, results, clients: hooksStatus(home), port }
}

/** Takes our hooks out of the agents' files. */
export function hooksRemove({ home = homedir() }: HooksOptions = {}): HooksDone {
  const results = applyHooks(home, null)
  return { ...hooksInfo({ home }), results }
}

/** Switches the hooks on or off for good. */
export function hooksSwitch(on: boolean, cliScript: string | null, options: HooksOptions = {}): HooksDone | Refused {
  saveHooksState({ ...hooksState(), off: !on })
  // It also tells others of the agents at work here, which the switch ends.
  void serviceRescan()
  return on ? hooksInstall(cliScript, options) : hooksRemove(options)
}

export function hooksInfo({ home = homedir() }: HooksOptions = {}): HooksInfo {
  const { off, port } = hooksState()
  return { ok: true, off, clients: hooksStatus(home), port }
}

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

/** Writes our hooks into the files of every agent on this machine; without ways it takes them out. */
function applyHooks(home: string, ways: HookWays | null, options: ApplyOptions = {}): HookRow[] {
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

/** At its start Claude Code runs a command even so: nothing may answer at the service's address yet. */
function addressFor({ port, key }: { port: number; key: string }, client: string, event: string): string | undefined {
  if (client !== 'claude-code' || event === 'SessionStart') return undefined
  return `http://127.0.0.1:${port}${HOOK_URL_PART}${key}/${client}/${event}`
}

function rowOf({ harness: client, ...row }: HookOutcome): HookRow {
  return { client, ...row }
}

/** The program that agents' hooks run, with its first words; null when this machine has none. */
export function hookCommand(
  cliScript: string | null,
  inDesktop = needsRunAsScript(),
  platform: NodeJS.Platform = process.platform,
): string[] | null {
  const tool = installedQuarn()
  if (tool) return [tool, 'share']
  if (!cliScript) return null
  const { execPath, script } = stableRun(cliScript) ?? { execPath: process.execPath, script: cliScript }
  if (!inDesktop) return [execPath, script]
  return platform === 'win32' ? null : ['/usr/bin/env', `${RUN_AS_SCRIPT}=1`, execPath, script]
}

/** The word that ends every hook command of ours. */
const HOOK_MARK = '--velloran-hook'
/** What every address of ours holds that a hook calls. */
const HOOK_URL_PART = '/v1/hook/'

const MARKS = { mark: HOOK_MARK, urlMark: HOOK_URL_PART }

export type HookStatusRow = Omit<HookStatus, 'harness'> & {
  client: string
  mode?: 'command' | 'http'
  /** What the hooks run is not there any more. */
  programGone?: true
}

/** Which agents are on this machine, and which of them hold our hooks. */
function hooksStatus(home: string): HookStatusRow[] {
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
function contextOf(home: string): HarnessContext {
  return { home, platform: process.platform, env: home === homedir() ? process.env : {} }
}

/** Claude Code's settings for everybody on this machine, or null. */
function claudeManaged(): Record<string, unknown> | null {
  const held = readJsonOr<unknown>(managedFile(), null)
  return held === null ? null : asFields(held)
}

/** Whether those settings leave the person no hooks. */
function hooksManagedAway(managed: Record<string, unknown> | null): boolean {
  return managed?.disableAllHooks === true || managed?.allowManagedHooksOnly === true
}

/** Whether those settings keep hooks from calling this machine's service. */
export function httpRefused(managed: Record<string, unknown> | null, port: number): boolean {
  const reachesUs = (address: unknown) =>
    typeof address === 'string' &&
    /127\.0\.0\.1|localhost/.test(address) &&
    (address.includes('*') || address.includes(String(port)))
  return Object.entries(managed ?? {}).some(
    ([name, allowed]) => /hook/i.test(name) && /url/i.test(name) && Array.isArray(allowed) && !allowed.some(reachesUs),
  )
}

function managedFile(): string {
  if (process.platform === 'win32') {
    return win32.join(process.env.ProgramData || 'C:\\ProgramData', 'ClaudeCode', 'managed-settings.json')
  }
  const folder = process.platform === 'darwin' ? '/Library/Application Support/ClaudeCode' : '/etc/claude-code'
  return posix.join(folder, 'managed-settings.json')
}
