import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { asFields } from '../../base/json-of.ts'

/** The lines at the end of an agent's transcript. Throws when the file cannot be read. */
export function lastLines(file: string, bytes: number): string[] {
  const opened = openSync(file, 'r')
  try {
    const { size } = fstatSync(opened)
    const tail = Buffer.alloc(Math.min(size, bytes))
    const read = readSync(opened, tail, 0, tail.length, size - tail.length)
    const lines = tail.toString('utf8', 0, read).split('\n')
    // The first one may be cut.
    return size > bytes ? lines.slice(1) : lines
  } finally {
    closeSync(opened)
  }
}

export type TranscriptLine = Record<string, unknown>

/** When a line was written, or undefined. */
export function timeOf({ timestamp }: TranscriptLine): number | undefined {
  const time = typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN
  return Number.isNaN(time) ? undefined : time
}

/** Whether a line is what the person typed, and no tool's result or note of the agent's own. */
export function isPrompt({ type, message, isMeta, origin }: TranscriptLine): boolean {
  const { content } = asFields(message)
  const { kind = 'human' } = asFields(origin)
  if (type !== 'user' || isMeta === true || kind !== 'human') return false
  if (typeof content === 'string') return true
  return Array.isArray(content) && content.length > 0 && content.every(part => asFields(part).type === 'text')
}
