import { basename } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { plainText } from '../../base/plain-text.ts'
import { AI_KEYS } from '../../install/detected-agent.ts'
import type { SaveRow } from '../engine/history-records.ts'
import { jsonLine, type KelmJsonLine } from '../engine/output/output-lines.ts'

export type { SaveRow } from '../engine/history-records.ts'

/** An id made only of zeros: no save. */
export const ZERO_HASH = /^0+$/

/** Any of these may name who made a save. */
export const AUTHOR_KEYS = ['created-by', 'creator', 'author', 'user', 'identity', 'committed-by', 'committer', 'owner']

/** The saves in the output of a `--json history` run, in its order (the engine lists newest first). */
export function parseHistoryJson(out: string, root: string): SaveRow[] {
  const reader = saveReader(root, basename(root))
  for (const line of out.split('\n')) reader.take(line)
  return reader.end()
}

type SaveReader = { take(line: string): void; end(): SaveRow[] }

/** Read together, lines cost half of what they do when each is read as it comes. */
const LINES_A_STEP = 1000

/** Gathers saves from output lines as they come. */
export function saveReader(root: string, label = basename(root)): SaveReader {
  const rows: SaveRow[] = []
  let waiting: string[] = []
  const read = () => {
    readLines(waiting, rows, root, label)
    waiting = []
  }
  return {
    take(line) {
      if (waiting.push(line) === LINES_A_STEP) read()
    },
    end() {
      read()
      return rows
    },
  }
}

function readLines(lines: string[], rows: SaveRow[], root: string, label: string): void {
  let row = rows.at(-1)
  for (const text of lines) {
    const line = text.startsWith('{') ? jsonLine(text) : undefined
    if (line?.tagName === 'metadata') {
      if (row) noteMetadata(row, fieldsIn(line))
    } else if (line?.tagName === 'revisionHistoryEntry') {
      row = openRow(fieldsIn(line), root, label)
      rows.push(row)
    }
  }
}

function fieldsIn({ data }: KelmJsonLine): Record<string, unknown> {
  return (data ?? {}) as Record<string, unknown>
}

/** The save ids of a `parent` field that name a save. */
export function parentsOf(parent: unknown): string[] {
  return Array.isArray(parent) ? parent.filter(isSaveId) : []
}

/** The second parent of a merge save. */
export function mergedIn(parent: unknown): string | undefined {
  const second = Array.isArray(parent) ? parent[1] : undefined
  return isSaveId(second) ? second : undefined
}

export function saveNumber(value: unknown): number {
  const number = typeof value === 'number' ? value : Number.parseInt(String(value ?? ''), 10)
  return Number.isFinite(number) ? number : 0
}

export type Described = {
  date: string
  message: string
  description?: string
  author?: string
  by?: 'person' | 'agent'
  bySource?: 'detected' | 'declared'
  agent?: string
  agentName?: string
}

/** What a save says of itself in one metadata record; false when the record is about something else. */
export function noteDescription(row: Described, key: string, value: unknown): boolean {
  switch (key) {
    case 'timestamp':
      if (typeof value === 'number') row.date = dateText(value)
      return true
    case 'message':
      noteMessage(row, plainText(value))
      return true
    case AI_KEYS.by:
      if (value === 'person' || value === 'agent') row.by = value
      return true
    case AI_KEYS.source:
      if (value === 'detected' || value === 'declared') row.bySource = value
      return true
    case AI_KEYS.agent:
      if (typeof value === 'string') row.agent = value
      return true
    case AI_KEYS.name:
      if (typeof value === 'string') row.agentName = value
      return true
    default: {
      const author = AUTHOR_KEYS.includes(key) ? plainText(value).trim() : ''
      if (author !== '') row.author ??= author
      return author !== ''
    }
  }
}

function dateText(time: number): string {
  const date = new Date(time)
  // Others write it: the window would count all years since.
  return time < 0 || Number.isNaN(date.getTime()) ? '' : date.toUTCString().replace('GMT', '+0000')
}

function noteMessage(row: Described, text: string): void {
  const end = text.indexOf('\n')
  row.message = (end < 0 ? text : text.slice(0, end)).trim() || 'version'
  const description = end < 0 ? '' : text.slice(end).trim()
  if (description !== '') row.description = description
}

/** A metadata record's key, in lower case, and its value. */
export function metadataOf(data: Record<string, unknown>): { key: string; value: unknown } {
  const value = data.value as { data?: unknown } | undefined
  return { key: String(data.key ?? '').toLowerCase(), value: value?.data }
}

function openRow(data: Record<string, unknown>, root: string, rootLabel: string): SaveRow {
  const row: SaveRow = {
    version: saveNumber(data.revisionNumber),
    date: '',
    message: 'version',
    signature: typeof data.revision === 'string' ? data.revision : '',
    root,
    rootLabel,
    parents: parentsOf(data.parent),
  }
  const merge = mergedIn(data.parent)
  if (merge) row.merge = merge
  return row
}

function noteMetadata(row: SaveRow, data: Record<string, unknown>): void {
  const { key, value } = metadataOf(data)
  if (noteDescription(row, key, value)) return
  if (key === 'velloran.run') {
    const run = Number(value)
    if (Number.isInteger(run) && run > 0) row.run = run
  } else if (typeof value === 'string') noteText(row, key, value)
}

function noteText(row: SaveRow, key: string, value: string): void {
  switch (key) {
    case 'branch':
      row.branchId = value
      break
    case AI_KEYS.model:
      row.agentModel = value
      break
    case AI_KEYS.session:
      row.agentSession = value
      break
    case 'velloran.run_machine':
      row.runMachine = value
  }
}

function isSaveId(id: unknown): id is string {
  return isHash(id) && !ZERO_HASH.test(id)
}

export type ChangeLetter = 'A' | 'M' | 'D' | 'R'

/** How a save changed a file, from the engine's word for it. */
export function changeLetter(action: unknown, fromPath?: unknown): ChangeLetter {
  if (fromPath) return 'R'
  switch (typeof action === 'string' ? action.toLowerCase() : '') {
    case 'move':
    case 'moved':
    case 'rename':
    case 'renamed':
    case 'copy':
    case 'copied':
      return 'R'
    case 'add':
    case 'added':
    case 'create':
    case 'created':
      return 'A'
    case 'delete':
    case 'deleted':
    case 'remove':
    case 'removed':
      return 'D'
    default:
      return 'M'
  }
}
