import { readFields } from '../../base/json-file.ts'
import { pathKey } from '../../install/path-key.ts'
import { sharedRead } from '../engine/older-saves.ts'
import { cacheFile, writeCache } from './cache-file.ts'
import { type Position, readPosition, topNumber } from './position.ts'
import { readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

/** A branch with more saves than this gets an index. */
export const NUMBER_INDEX_FROM = 500

const NUMBER_STRIDE = 100
/** An index written before its stride was noted has this one. */
const OLDER_STRIDE = 500
const NUMBER_WALK = 50_000
const RUN_MS = 600_000

/** Every hundredth save of a branch and the branch's counts, kept in a file that grows with the branch. */
export type NumberIndex = {
  /** The branch's top number, and its newest save, when the index was built. */
  hi: number
  hiSig: string
  stride: number
  zone: string
  tally: Tally
  /** [save number, save id, time in ms], oldest first. */
  points: [number, string, number][]
}

/** An index as a file holds it: one of an older form may lack its tally. */
type KeptIndex = Pick<NumberIndex, 'hi' | 'points'> & Partial<NumberIndex>

const numberIndexMemo = new Map<string, KeptIndex>()
const numberIndexBuilds = new Map<string, ReturnType<typeof sharedRead<KeptIndex | null>>>()

/**
 * The index of the copy's branch, brought up to date first. One of an older form serves its caller at once while a new
 * one is built; null when the copy has no save or its history could not be read.
 */
export async function ensureNumberIndex(root: string): Promise<KeptIndex | null> {
  const position = await readPosition(root)
  if (!position?.tip) return null
  const key = indexKey(root, position)
  const kept = numberIndexKept(key)
  const current = kept && isCurrentForm(kept) ? kept : undefined
  if (current && current.hi === topNumber(position) && current.hiSig === position.tip.toLowerCase()) return current
  let build = numberIndexBuilds.get(key)
  if (!build) {
    build = sharedRead(() => buildIndex(root, key, position, current))
    numberIndexBuilds.set(key, build)
    const forget = () => numberIndexBuilds.delete(key)
    build.promise.then(forget, forget)
  }
  return kept && !current ? kept : build.wait()
}

/** Where a read of the page that begins at a save number starts: a save, and how many rows to skip. */
export async function numberStart(
  root: string,
  position: Position,
  wanted: number,
): Promise<{ save: string; skip: number } | null> {
  const near = 4 * NUMBER_STRIDE
  const top = topNumber(position)
  if (top - wanted <= near) return { save: position.tip, skip: top - wanted }
  const index = numberIndexKept(indexKey(root, position))
  if (!index || index.points.length === 0 || wanted > index.hi || !(await isOfLine(root, position, index))) return null
  const at = firstWhere(index.points, ([number]) => number >= wanted)
  const point = index.points[at]
  if (point) return { save: point[1], skip: point[0] - wanted }
  return index.hi - wanted <= near && index.hiSig ? { save: index.hiSig, skip: index.hi - wanted } : null
}

/** The newest save of the line that each index was last found to be of. */
const linesOfIndexes = new WeakMap<KeptIndex, string>()

/** Whether an index was made of the line that leads to the copy's newest save: a merge may have put another in its place. */
async function isOfLine(root: string, { tip }: Position, index: KeptIndex): Promise<boolean> {
  if (index.hiSig === tip.toLowerCase() || linesOfIndexes.get(index) === tip) return true
  const asked = { count: 1, revision: index.hi }
  const [there] = (await readSaves(root, asked, { offline: true })).rows
  if (there?.version !== index.hi || there.signature !== index.hiSig) return false
  linesOfIndexes.set(index, tip)
  return true
}

/** The key of a copy's index: each branch has its own. */
export function indexKey(root: string, position: Position): string {
  return `${pathKey(root)}|${position.branchId ?? position.branchName}`
}

/** The first place in a sorted list from which on the test holds; the list's length when it never does. */
export function firstWhere<T>(list: T[], test: (item: T) => boolean): number {
  let low = 0
  let high = list.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (test(list[middle] as T)) high = middle
    else low = middle + 1
  }
  return low
}

function isCurrentForm(index: KeptIndex): index is NumberIndex {
  return (index.stride ?? OLDER_STRIDE) === NUMBER_STRIDE && index.tally !== undefined && index.zone === tallyZone()
}

function numberIndexKept(key: string): KeptIndex | undefined {
  let index = numberIndexMemo.get(key)
  if (!index) {
    index = readIndex(cacheFile('numbers', key, '.json'))
    if (index) numberIndexMemo.set(key, index)
  }
  return index
}

function readIndex(file: string): KeptIndex | undefined {
  const index = readFields(file) as Partial<KeptIndex>
  return Array.isArray(index.points) && typeof index.hi === 'number' ? (index as KeptIndex) : undefined
}

async function buildIndex(
  root: string,
  key: string,
  position: Position,
  kept: NumberIndex | undefined,
): Promise<KeptIndex | null> {
  const top = topNumber(position)
  const walk = await walkDown(root, position.tip, top, kept && kept.hi <= top ? kept : undefined)
  // What was cut off would be missing for good, as later saves only extend an index.
  if (!walk) return kept ?? null
  const index: NumberIndex = {
    hi: top,
    hiSig: position.tip.toLowerCase(),
    stride: NUMBER_STRIDE,
    zone: tallyZone(),
    tally: walk.base ? tallySum(walk.base.tally, walk.tally) : walk.tally,
    points: [...(walk.base?.points ?? []), ...walk.points].sort((a, b) => a[0] - b[0]),
  }
  numberIndexMemo.set(key, index)
  writeCache(cacheFile('numbers', key, '.json'), index)
  return index
}

type Walk = { base: NumberIndex | undefined; tally: Tally; points: NumberIndex['points'] }

/** Reads the saves above the base, or all of them. Null when a run failed. */
async function walkDown(root: string, tip: string, top: number, base: NumberIndex | undefined): Promise<Walk | null> {
  const walk: Walk = { base, tally: emptyTally(), points: [] }
  let cursor = tip
  let count = base ? Math.min(top - base.hi + 1, NUMBER_WALK) : NUMBER_WALK
  for (let first = true; ; first = false) {
    const read = await readSaves(root, { count, revision: cursor }, { offline: true, timeoutMs: RUN_MS })
    if (!read.ok) return null
    const rows = first ? read.rows : read.rows.slice(1)
    if (takeRows(walk, rows)) return walk
    const last = rows.at(-1)?.signature
    // The history ended without meeting the base: what was read is all there is. The first run may read the tip alone.
    if (read.rows.length < count || !last || (last === cursor && !first)) return { ...walk, base: undefined }
    cursor = last
    count = NUMBER_WALK + 1
  }
}

/** Counts the rows; true once the base is reached, which holds everything below. */
function takeRows(walk: Walk, rows: SaveRow[]): boolean {
  for (const row of rows) {
    if (walk.base && row.version === walk.base.hi) {
      if (row.signature.toLowerCase() === walk.base.hiSig) return true
      // The history changed below the old top.
      walk.base = undefined
    }
    tallyAdd(walk.tally, row)
    if (row.version === 1 || row.version % NUMBER_STRIDE === 0)
      walk.points.push([row.version, row.signature.toLowerCase(), Date.parse(row.date) || 0])
  }
  return false
}

/** How many saves people and agents made, and when. */
export type Tally = {
  person: number
  agent: number
  /** Saves that kept a clash side by side. */
  split: number
  /** Automatic merges. */
  auto: number
  who: Record<string, number>
  /** By local day, the month counted from 0. */
  days: Record<string, number>
}

function emptyTally(): Tally {
  return { person: 0, agent: 0, split: 0, auto: 0, who: {}, days: {} }
}

function tallyAdd(tally: Tally, row: SaveRow): void {
  const maker = row.by === 'agent' ? 'agent' : 'person'
  tally[maker]++
  if (row.message.trim().startsWith('superposition: ')) tally.split++
  else if (row.merge) tally.auto++
  count(tally.who, whoKey(row))
  const date = new Date(row.date)
  if (!Number.isNaN(date.getTime())) count(tally.days, `${date.getFullYear()}-${date.getMonth()}-${date.getDate()}`)
}

function tallySum(a: Tally, b: Tally): Tally {
  return {
    person: a.person + b.person,
    agent: a.agent + b.agent,
    split: a.split + b.split,
    auto: a.auto + b.auto,
    who: sumByKey(a.who, b.who),
    days: sumByKey(a.days, b.days),
  }
}

/** The time zone that decides on which day a save falls. */
function tallyZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone ?? ''
}

function whoKey(row: SaveRow): string {
  if (row.by !== 'agent') return `p|u:${row.author ?? ''}`
  return row.agent ? `a|n:${row.agent}` : `a|u:${row.author ?? ''}`
}

function count(counts: Record<string, number>, key: string): void {
  counts[key] = (counts[key] ?? 0) + 1
}

function sumByKey(a: Record<string, number>, b: Record<string, number>): Record<string, number> {
  const sum = { ...a }
  for (const [key, number] of Object.entries(b)) sum[key] = (sum[key] ?? 0) + number
  return sum
}

export function resetForTests(): void {
  numberIndexMemo.clear()
  numberIndexBuilds.clear()
}
