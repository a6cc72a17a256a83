import { resolve } from 'node:path'
import { isRecent } from '../../base/times.ts'
import { readSaves, readSavesHereFirst } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

/** Adds to rows what another part of the vault knows of those saves. It never fails a history read. */
type RowLayer = (root: string, rows: SaveRow[]) => Promise<SaveRow[]>

type RowLayerName = 'clashes' | 'tags'

const layers = new Map<RowLayerName, RowLayer>()

export function addRowLayer(name: RowLayerName, layer: RowLayer): void {
  layers.set(name, layer)
}

/** History rows with the side saves of merges, the marks of clashes and the saves' tags. */
export async function withRowLayers(root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const whole = await withSideSaves(root, rows)
  return withRowLayer('tags', root, await withRowLayer('clashes', root, whole))
}

export async function withRowLayer(name: RowLayerName, root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const layer = layers.get(name)
  return layer ? layer(root, rows) : rows
}

const SIDE_READS = 20
const SIDE_DEPTH = 50
/** How far below the list its own line is looked at: saves from there came with no merge. */
const BELOW = 200
const MOST_KEPT = 2000
/** How far merges within merges are followed. */
const MOST_TURNS = 10
/** Saves that could not be read may come to this machine with the next transfer. */
const UNREAD_MS = 30_000

/** The saves read back from merged-in parents, by copy and parent; the oldest first. */
const sideMemo = new Map<string, { rows: SaveRow[]; at: number }>()

/** Adds the saves of the other side of each automatic merge, which the engine's list only names. */
async function withSideSaves(root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const listed = new Set(rows.map(row => row.signature))
  if (!rows.some(row => row.merge && !listed.has(row.merge))) return rows
  const below = await savesBelow(root, rows.at(-1)!)
  let whole = rows
  const reads = { left: SIDE_READS }
  // The other side may have merged a third person's saves in turn.
  for (let turn = 0; turn < MOST_TURNS; turn++) {
    const more = await withNextSides(root, whole, below, reads)
    if (more.length === whole.length) break
    whole = more
  }
  return whole
}

/** What one call may still read; the next one goes on. */
type Reads = { left: number }

async function savesBelow(root: string, { signature, version }: SaveRow): Promise<string[]> {
  if (version === 1) return []
  const read = await readSaves(root, { count: BELOW, revision: signature }, { offline: true })
  return read.rows.map(row => row.signature)
}

async function withNextSides(root: string, rows: SaveRow[], below: string[], reads: Reads): Promise<SaveRow[]> {
  const seen = new Set([...rows.map(row => row.signature), ...below])
  if (!rows.some(row => row.merge && !seen.has(row.merge))) return rows
  await readSides(root, rows, seen, reads)
  const list: SaveRow[] = []
  for (const [at, row] of rows.entries()) {
    const added = row.merge && !seen.has(row.merge) ? sideOf(root, row, row.merge, seen) : []
    // After the last row there is nothing older for them to stand above.
    if (at === rows.length - 1) list.push(...added, row)
    else list.push(row, ...added)
  }
  return list
}

async function readSides(root: string, rows: SaveRow[], seen: Set<string>, reads: Reads): Promise<void> {
  const merged = new Set(rows.map(row => row.merge).filter(id => id !== undefined))
  const isRead = (id: string) => {
    const side = sideMemo.get(key(root, id))
    return side !== undefined && (side.rows.length > 0 || isRecent(side.at, UNREAD_MS))
  }
  const unread = [...merged].filter(id => !seen.has(id) && !isRead(id)).slice(0, reads.left)
  if (unread.length === 0) return
  reads.left -= unread.length
  await Promise.all(
    unread.map(async revision => {
      const { rows } = await readSavesHereFirst(root, { count: SIDE_DEPTH, revision })
      keep(key(root, revision), rows)
    }),
  )
}

function sideOf(root: string, row: SaveRow, merge: string, seen: Set<string>): SaveRow[] {
  const added: SaveRow[] = []
  for (const save of sideMemo.get(key(root, merge))?.rows ?? []) {
    if (seen.has(save.signature) || (row.branchId && save.branchId !== row.branchId)) break
    const { current: _, branch: __, ...rest } = save
    const side: SaveRow = { ...rest, root: row.root, rootLabel: row.rootLabel, side: true }
    if (row.branch !== undefined) side.branch = row.branch
    seen.add(save.signature)
    added.push(side)
  }
  return added
}

function keep(place: string, rows: SaveRow[]): void {
  const oldest = sideMemo.size >= MOST_KEPT ? sideMemo.keys().next().value : undefined
  if (oldest !== undefined) sideMemo.delete(oldest)
  sideMemo.set(place, { rows, at: Date.now() })
}

function key(root: string, save: string): string {
  return `${resolve(root)}|${save}`
}
