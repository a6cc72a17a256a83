import { basename } from 'node:path'
import { plainText } from '../../base/plain-text.ts'
import { AI_KEYS } from '../../install/ai-tag.ts'
import type { SaveRow } from '../engine/history-records.ts'
import { jsonLine } from '../engine/kelm-rows.ts'

export type { SaveRow } from '../engine/history-records.ts'

/** An id made only of zeros: no save. */
export const ZERO_HASH = /^0+$/

const AUTHOR_KEYS = new Set([
  'created-by',
  'creator',
  'author',
  'user',
  'identity',
  'committed-by',
  'committer',
  'owner',
])

/** The saves in the output of a `--json history` run, in its order (the engine lists newest first). */
export function parseHistoryJson(out: string, root: string, label = basename(root)): SaveRow[] {
  const reader = saveReader(root, label)
  for (const line of out.split('\n')) reader.take(line)
  return reader.rows
}

export type SaveReader = { rows: SaveRow[]; take(line: string): void }

/** Gathers saves from output lines as they come. */
export function saveReader(root: string, label = basename(root)): SaveReader {
  const rows: SaveRow[] = []
  return {
    rows,
    take(text) {
      if (!text.startsWith('{')) return
      const line = jsonLine(text)
      const data = (line?.data ?? {}) as Record<string, unknown>
      if (line?.tagName === 'revisionHistoryEntry') rows.push(openRow(data, root, label))
      else if (line?.tagName === 'metadata') {
        const row = rows.at(-1)
        if (row) noteMetadata(row, data)
      }
    },
  }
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
  by?: 'person' | 'agent'
  bySource?: 'detected' | 'declared'
  agent?: string
}

/** What a save says of itself in one metadata record; false when the record is about something else. */
export function noteDescription(row: Described, key: string, value: unknown): boolean {
  if (key === 'timestamp') {
    const date = typeof value === 'number' ? new Date(value) : undefined
    if (date && !Number.isNaN(date.getTime())) row.date = date.toUTCString().replace('GMT', '+0000')
  } else if (key === 'message') {
    const [first = '', ...rest] = plainText(value).split('\n')
    const description = rest.join('\n').trim()
    row.message = first.trim() || 'version'
    if (description) row.description = description
  } else if (key === AI_KEYS.by) {
    if (value === 'person' || value === 'agent') row.by = value
  } else if (key === AI_KEYS.source) {
    if (value === 'detected' || value === 'declared') row.bySource = value
  } else if (key === AI_KEYS.agent) {
    if (typeof value === 'string') row.agent = value
  } else return false
  return true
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
  if (key === 'branch') row.branchId = value
  else if (key === AI_KEYS.model) row.agentModel = value
  else if (key === AI_KEYS.name) row.agentName = value
  else if (key === AI_KEYS.session) row.agentSession = value
  else if (key === 'velloran.run_machine') row.runMachine = value
  else if (AUTHOR_KEYS.has(key) && row.author === undefined) {
    const author = plainText(value).trim()
    if (author) row.author = author
  }
}

function isSaveId(id: unknown): id is string {
  return typeof id === 'string' && /^[0-9a-f]{64}$/.test(id) && !ZERO_HASH.test(id)
}
