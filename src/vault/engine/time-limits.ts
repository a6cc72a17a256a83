import { verbOf } from './verbs.ts'

/** A push, sync or clone may take for ever, unless it is silent for this long. */
export const TRANSFER_IDLE_MS = 15 * 60_000
/** The same of a long stage or commit. */
export const WORK_IDLE_MS = 30 * 60_000
/**
 * The time-out of work that goes through a whole folder. A stage or commit given this long is made as a long working
 * run, which only silence ends.
 */
export const LONG_WORK_MS = 1_800_000

const USUAL_MS = 120_000
/** By the engine's verb, or by its first two words. */
const LIMITS_MS: Readonly<Record<string, number>> = {
  'revision metadata': 30_000,
  status: 60_000,
  history: 60_000,
  'link list': 60_000,
  'branch info': 60_000,
  'file history': 60_000,
  'link add': 180_000,
  stage: 600_000,
  commit: 600_000,
  sync: 600_000,
  reset: 600_000,
  'branch create': 600_000,
  'branch switch': 600_000,
  'branch merge': 600_000,
  'branch archive': 600_000,
  'file info': 600_000,
  'file hash': 600_000,
  'file obliterate': 600_000,
  'repository rekey': 600_000,
  'repository create': 600_000,
  unstage: 1_800_000,
  push: 1_800_000,
  clone: 1_800_000,
}

/**
 * How long a run may take. A call names a limit of its own only where somebody waits who can't wait that long,
 * or where the run goes through more than such runs do.
 */
export function timeLimit(args: readonly string[]): number {
  const { verb, sub } = verbOf(args)
  return LIMITS_MS[`${verb} ${sub}`] ?? LIMITS_MS[verb] ?? USUAL_MS
}

export type StopOptions = { ceilingMs: number; idleMs?: number; signal?: AbortSignal | undefined }

/** What ends a streamed run from outside, with the reason as its last line. */
type StreamStops = {
  /** Output came: the wait for it begins anew. */
  heard(): void
  /** Ends the watch; answers why the run was stopped, if it was. */
  end(): string | undefined
}

export const OVER_LIMIT = 'stopped: over the download limit'

/** Watches over a streamed run; `stop` is to end it. A later reason takes the place of an earlier one. */
export function streamStops({ ceilingMs, idleMs, signal }: StopOptions, stop: () => void): StreamStops {
  let reason: string | undefined
  const because = (why: string) => () => {
    reason = why
    stop()
  }
  const aborted = because(OVER_LIMIT)
  signal?.addEventListener('abort', aborted)
  const ceiling = setTimeout(because(ceilingWords(ceilingMs)), ceilingMs)
  const idle = idleMs ? setTimeout(because(`stopped: nothing moved for ${minutes(idleMs)} minutes`), idleMs) : undefined
  return {
    heard: () => void idle?.refresh(),
    end() {
      signal?.removeEventListener('abort', aborted)
      clearTimeout(ceiling)
      clearTimeout(idle)
      return reason
    },
  }
}

function ceilingWords(ceilingMs: number): string {
  return `stopped after ${minutes(ceilingMs)} minutes`
}

function minutes(ms: number): number {
  return Math.round(ms / 60_000)
}
