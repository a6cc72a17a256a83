import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

/**
 * Somebody who writes to a file all the time while an operation runs, and stops when the operation has written to it.
 * `typed` is the last that they wrote.
 */
export async function whileTyping<Answer>(
  file: string,
  operation: Promise<Answer>,
): Promise<{ typed: string; answer: Answer }> {
  let isDone = false
  const answer = operation.finally(() => (isDone = true))
  let typed = readFileSync(file, 'utf8')
  for (let edit = 1; !isDone && readFileSync(file, 'utf8') === typed; edit++) {
    writeFileSync(file, (typed = `typed ${edit}`))
    await wait(1)
  }
  return { typed, answer: await answer }
}
