import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { asFields, fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { isRecent } from '../../base/times.ts'

const READ_GAP_MS = 30_000
const FIRST_TAIL = 2 * 1024 * 1024
const LATER_TAIL = 256 * 1024
const RECORDS_MOST = 500
const TITLE_MOST = 120

type Transcript = { file: string; readAt?: number; title?: string }

/** `promptAt` is when the person's latest prompt came; only the first reading of a file tells it. */
export type TranscriptNews = { title?: string | undefined; promptAt?: number | undefined }

/** The files in which agents write down their sessions, as far as their events name them. */
export function transcripts(): {
  read(sessionKey: string, file: string | undefined, now: number): TranscriptNews
  fileOf(sessionKey: string): string | undefined
  forget(sessionKey: string): void
} {
  const records = new Map<string, Transcript>()

  function recordFor(key: string, file: string | undefined): Transcript | undefined {
    const kept = records.get(key)
    if (!file || kept?.file === file) return kept
    const record = { file, ...(kept?.title && { title: kept.title }) }
    records.delete(key)
    records.set(key, record)
    if (records.size > RECORDS_MOST) records.delete(records.keys().next().value!)
    return record
  }

  return {
    read(key, file, now) {
      const record = recordFor(key, file)
      if (!record) return {}
      const isFirst = record.readAt === undefined
      if (!isFirst && isRecent(record.readAt!, READ_GAP_MS, now)) return { title: record.title }
      record.readAt = now
      const lines = linesOf(record.file, isFirst ? FIRST_TAIL : LATER_TAIL)
      const title = titleIn(lines) ?? record.title
      if (title) record.title = title
      return { title, promptAt: isFirst ? promptTimeIn(lines) : undefined }
    },
    fileOf: key => records.get(key)?.file,
    forget: key => void records.delete(key),
  }
}

function linesOf(file: string, bytes: number): string[] {
  try {
    return lastLines(file, bytes)
  } catch {
    return []
  }
}

function titleIn(lines: string[]): string | undefined {
  const line = lines.findLast(text => text.includes('"type":"ai-title"'))
  return line === undefined ? undefined : plainLine(fieldsOf(line).aiTitle).slice(0, TITLE_MOST) || undefined
}

function promptTimeIn(lines: string[]): number | undefined {
  const line = lines.findLast(text => text.includes('"type":"user"') && isPrompt(fieldsOf(text)))
  return line === undefined ? undefined : timeOf(fieldsOf(line))
}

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
