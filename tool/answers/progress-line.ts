import { plainLine } from '../../src/base/plain-text.ts'

let drawn = false

/** Shows how far long work is, on a terminal only; each line takes the place of the one before. */
export function drawProgress(text: string): void {
  if (!process.stderr.isTTY) return
  process.stderr.write(`\r\x1b[K${plainLine(text).slice(0, (process.stderr.columns || 80) - 1)}`)
  drawn = true
}

export function clearProgress(): void {
  if (drawn) process.stderr.write('\r\x1b[K')
  drawn = false
}
