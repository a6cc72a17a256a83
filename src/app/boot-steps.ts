import { within } from '../base/time-limit.ts'

let startedAt = Date.now()

export function startBootClock(): void {
  startedAt = Date.now()
}

export function msSinceBoot(): number {
  return Date.now() - startedAt
}

/** What is done, behind the name that the log has for it. */
type Steps<Shared> = Array<[name: string, step: (shared: Shared) => unknown]>

/** Does one after the other. One that fails is told in the log, and keeps none of the others from its turn. */
export function inOrder<Shared>(shared: Shared, steps: Steps<Shared>): void {
  for (const [name, step] of steps) {
    try {
      step(shared)
      bootStep(name)
    } catch (error) {
      console.error(`[boot] ${name} failed:`, error)
    }
  }
}

/** Notes how long the start took up to a step. */
export function bootStep(name: string): void {
  console.log(`[boot] +${msSinceBoot()}ms ${name}`)
}

/** Runs a step of the start; one that takes too long goes on by itself, and one that fails is noted. */
export async function bootBounded(name: string, mostMs: number, step: () => Promise<unknown>): Promise<void> {
  const from = Date.now()
  const took = () => `${Date.now() - from}ms`
  try {
    const done = await within(
      step().then(() => true),
      mostMs,
    )
    if (!done) console.error(`[boot] ${name} TIMED OUT after ${mostMs}ms, continuing without it`)
    bootStep(`${name} finished in ${took()}`)
  } catch (error) {
    console.error(`[boot] ${name} threw after ${took()}:`, error)
  }
}
