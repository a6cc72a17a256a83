import { homedir } from 'node:os'
import { type Refused, refused } from '../../base/refused.ts'
import { serviceRescan } from '../service-calls/service-rescan.ts'
import { applyHooks, type HookRow } from './apply-hooks.ts'
import { hookCommand } from './hook-command.ts'
import { type HookStatusRow, hooksStatus } from './hooks-status.ts'
import { hooksState, saveHooksState } from './hooks-switch.ts'
import { claudeManaged } from './managed-settings.ts'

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
