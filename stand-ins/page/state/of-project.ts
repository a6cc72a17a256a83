import { nameOf } from '../paths.ts'
import { tell } from './just-done.ts'
import { project } from './place.ts'

/** Asks for something of the open project. What comes after another one was opened is dropped. */
export async function ofProject<T>(ask: (project: string) => Promise<T>, take: (answer: T) => void): Promise<void> {
  const asked = project.peek()
  if (asked === undefined) return
  const answer = await ask(asked)
  if (asked === project.peek()) take(answer)
}

/** Tells what became of a project, also to somebody who has opened another one meanwhile. */
export function tellOf(root: string, text: string): void {
  if (text !== '') tell(root === project.peek() ? text : `${nameOf(root)}: ${text}`)
}

/**
 * Runs once at a time: a call that comes meanwhile has it run once more afterwards, since what it wants to see may have
 * changed after the first one looked.
 */
export function onceMore(work: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined
  let isAsked = false
  const run = async () => {
    do {
      isAsked = false
      await work()
    } while (isAsked)
  }
  return () => {
    isAsked = true
    running ??= run().finally(() => {
      running = undefined
    })
    return running
  }
}
