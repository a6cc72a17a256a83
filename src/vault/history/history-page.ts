/*
 * Answers one page of the current branch, counted down from a save number or continued below a
 * given save. The position read first gives the top number and the memo key; on a miss the engine
 * is asked and the rows are kept. The working mark and the row layers go onto copies afterwards,
 * so a remembered page holds neither.
 */
import { resolve } from 'node:path'
import { pageMemo, positionEpoch } from '../engine/copy-memos.ts'
import { chainPage } from './chain.ts'
import { ensureNumberIndex, numberStart } from './number-index.ts'
import { type Position, readPosition, topNumber } from './position.ts'
import { readSavesHereFirst, type SavesAsked } from './read-saves.ts'
import { withRowLayers } from './row-layers.ts'
import type { SaveRow } from './save-row.ts'

type HistoryPage = { rows: SaveRow[]; tipNumber: number; branch: string; more: boolean }

const MOST_ROWS = 50_000
const MOST_PAGES_KEPT = 400
const MOST_ROWS_A_PAGE = 5000
/** Of all remembered pages together: a row takes about a kilobyte. */
const MOST_ROWS_KEPT = 50_000

/** A page of the current branch by save number, newest first; `from` null starts at the top. */
export async function historyPageQuiet(
  root: string,
  from: number | null,
  count: number,
  after?: string,
): Promise<HistoryPage> {
  const position = await readPosition(root)
  if (!position) return { rows: [], tipNumber: 0, branch: 'main', more: false }
  const top = topNumber(position)
  const size = clamp(count, 1, MOST_ROWS)
  const start = from === null ? top : clamp(from, 1, top)
  // Built from the clamped start, so a null `from` and the top number itself share one entry.
  const key = [resolve(root), position.branchId ?? position.branchName, start, size, after ?? ''].join('|')
  const epoch = positionEpoch(root)
  let kept = pageMemo.get(key)
  if (!kept) {
    kept = await readPage(root, position, start, size, after)
    // A page read while the copy moved is still answered, but not remembered.
    if (positionEpoch(root) === epoch) keepPage(key, kept)
  }
  const working = position.revision.toLowerCase()
  // Copies: what is remembered must not change with what a caller does to its page.
  const rows = kept.map(row => (row.signature === working ? { ...row, current: true as const } : { ...row }))
  return {
    rows: await withRowLayers(root, rows),
    tipNumber: top,
    branch: position.branchName,
    more: (kept.at(-1)?.version ?? 0) > 1,
  }
}

async function readPage(
  root: string,
  position: Position,
  start: number,
  size: number,
  after: string | undefined,
): Promise<SaveRow[]> {
  const { asked, skip } = await pageRead(root, position, start, size, after)
  const read = await readSavesHereFirst(root, asked)
  const rows = chainPage(read.rows.slice(skip))
  for (const row of rows) row.branch = position.branchName
  return rows
}

/** What to ask the engine for, and how many rows of its answer lie above the page. */
async function pageRead(
  root: string,
  position: Position,
  start: number,
  size: number,
  after: string | undefined,
): Promise<{ asked: SavesAsked; skip: number }> {
  // The answer begins with `after` itself, so one more row is asked for and the first dropped;
  // `start` plays no part.
  if (after) return { asked: { count: size + 1, revision: after }, skip: 1 }
  const place = position.tip ? await numberStart(root, position, start) : undefined
  // Save 20 reached from an index point at 100 has skip 80: for a page of two, 82 rows are read
  // and the first 80 cut off.
  if (place) return { asked: { count: size + place.skip, revision: place.save }, skip: place.skip }
  ensureNumberIndex(root).catch(() => {})
  return { asked: { count: size, revision: start }, skip: 0 }
}

function keepPage(key: string, rows: SaveRow[]): void {
  if (rows.length === 0 || rows.length > MOST_ROWS_A_PAGE) return
  pageMemo.set(key, rows)
  let total = 0
  for (const page of pageMemo.values()) total += page.length
  // A Map runs in insertion order, so the page put in first goes first: eleven pages of 5000 rows
  // lose one.
  for (const [oldest, page] of pageMemo) {
    if (pageMemo.size <= MOST_PAGES_KEPT && total <= MOST_ROWS_KEPT) return
    pageMemo.delete(oldest)
    total -= page.length
  }
}

/**
 * NaN and 0 become `low`, and `low` also wins over a smaller `high`: with a top of 0 the start is
 * 1.
 */
function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(high, Math.trunc(value) || low))
}
