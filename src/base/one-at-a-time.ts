import { resolve } from 'node:path'

export const ALREADY_RUNNING = 'already_running'
type AlreadyRunning = { ok: false; code: typeof ALREADY_RUNNING; error: string }

const running = new Set<string>()

/**
 * Refuses a second call of the same operation on the same thing while the first runs, in place of starting it twice.
 * `keyOf` names the thing, by default the project (the first argument); `refusal` makes the answer from its sentence.
 */
export function oneAtATime<Args extends unknown[], Answer, Refusal = AlreadyRunning>(
  what: string,
  operation: (...args: Args) => Promise<Answer>,
  keyOf: (...args: Args) => string = projectKey,
  refusal: (error: string) => Refusal = alreadyRunning as (error: string) => Refusal,
): (...args: Args) => Promise<Answer | Refusal> {
  return async (...args) => {
    const key = `${what}|${keyOf(...args)}`
    if (running.has(key))
      return refusal(`the same ${what} is already running for this project; it was not started twice`)
    running.add(key)
    try {
      return await operation(...args)
    } finally {
      running.delete(key)
    }
  }
}

/** A project's folder as a key: resolved and in lower case on every platform. */
export function projectKey(...args: unknown[]): string {
  return resolve(String(args[0] ?? '')).toLowerCase()
}

/** A list of paths as a key, whatever their order and separators. */
export function pathsKey(paths: unknown): string {
  return (Array.isArray(paths) ? paths : [paths])
    .map(path => String(path).replaceAll('\\', '/'))
    .sort()
    .join('\0')
}

function alreadyRunning(error: string): AlreadyRunning {
  return { ok: false, code: ALREADY_RUNNING, error }
}
