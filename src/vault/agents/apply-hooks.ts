import { type HookOutcome, type HookTarget, install, remove, status } from '../plovertack/index.ts'
import { contextOf, HOOK_URL_PART, MARKS } from './hooks-status.ts'
import { httpRefused } from './managed-settings.ts'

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

/** At its start Claude Code runs a command even so: nothing may answer at the service's address yet. */
function addressFor({ port, key }: { port: number; key: string }, client: string, event: string): string | undefined {
  if (client !== 'claude-code' || event === 'SessionStart') return undefined
  return `http://127.0.0.1:${port}${HOOK_URL_PART}${key}/${client}/${event}`
}

function rowOf({ harness: client, ...row }: HookOutcome): HookRow {
  return { client, ...row }
}
