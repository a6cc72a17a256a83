import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { vi } from 'vitest'
import { flushToDiskSync } from '../../src/base/flush-to-disk.ts'
import { fileAt } from '../../src/vault/copy/files/file-at.ts'
import type { RealCopy } from './real-copy.ts'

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

/**
 * Does something while the disk takes in the next file that lies in a folder of this name. The test has the flush watched:
 * `vi.mock('../../../base/flush-to-disk.ts', { spy: true })`.
 */
export function duringFlush(folder: string, work: () => void): void {
  vi.mocked(flushToDiskSync).mockImplementation(path => {
    if (!path.includes(folder)) return
    vi.mocked(flushToDiskSync).mockReset()
    work()
  })
}

/**
 * Writes into a file in the moment in which a saved version of it is read next. The test has `fileAt` watched:
 * `vi.mock('../files/file-at.ts', { spy: true })`.
 */
export async function typeMeanwhile(copy: RealCopy, path: string): Promise<void> {
  const real = await vi.importActual<{ fileAt: typeof fileAt }>('../../src/vault/copy/files/file-at.ts')
  vi.mocked(fileAt).mockImplementationOnce(async (...asked) => {
    const answer = await real.fileAt(...asked)
    copy.write({ [path]: 'typed meanwhile' })
    return answer
  })
}
