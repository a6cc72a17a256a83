import { bootStep } from '../app/boot-clock.ts'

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
