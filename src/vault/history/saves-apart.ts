import { canAskVault, readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

/** A line that another one merged is mostly short; one that goes on is read in ever larger pieces. */
const FIRST_ROWS = 50
const MOST_ROWS = 5000
/** Clocks of several computers differ: saves are looked at for this much longer than their dates ask for, or this many more. */
const CLOCKS_APART_MS = 24 * 60 * 60_000
const SHARED_IN_A_ROW = 100

type SavesApart = {
  /** What leads to the one save and not to the other, newest first. */
  one: SaveRow[]
  other: SaveRow[]
}

/** How two saves stand apart, whichever merges their lines went through. Null when one of them can't be read. */
export async function savesApart(
  root: string,
  one: string,
  other: string,
  options: { localOnly?: boolean } = {},
): Promise<SavesApart | null> {
  if (one === other) return { one: [], other: [] }
  const read = saveRows(root, options.localOnly === true)
  const seen = new Map<string, Seen>()
  const waiting: Seen[] = []
  const reach = async (id: string, ofOne: boolean, ofOther: boolean): Promise<boolean> => {
    let save = seen.get(id)
    if (!save) {
      const row = await read(id)
      if (!row) return false
      save = { row, at: Date.parse(row.date) || 0, ofOne: false, ofOther: false }
      seen.set(id, save)
    }
    if ((save.ofOne || !ofOne) && (save.ofOther || !ofOther)) return true
    save.ofOne ||= ofOne
    save.ofOther ||= ofOther
    if (!waiting.includes(save)) waiting.splice(placeOf(waiting, save.at), 0, save)
    return true
  }
  if (!(await reach(one, true, false)) || !(await reach(other, false, true))) return null
  const isShared = (save: Seen) => save.ofOne && save.ofOther
  // The newest stands last. Below shared saves everything is shared.
  let oldestApart = Number.POSITIVE_INFINITY
  let inARow = 0
  for (let save = waiting.pop(); save; save = waiting.pop()) {
    if (!isShared(save)) oldestApart = Math.min(oldestApart, save.at)
    for (const parent of save.row.parents) await reach(parent, save.ofOne, save.ofOther)
    inARow = waiting.every(isShared) ? inARow + 1 : 0
    const isFarBelow = inARow > SHARED_IN_A_ROW || (waiting.at(-1)?.at ?? 0) < oldestApart - CLOCKS_APART_MS
    if (inARow > 0 && isFarBelow) break
  }
  const apart = [...seen.values()].filter(save => !isShared(save)).sort((a, b) => b.at - a.at)
  return { one: apart.filter(save => save.ofOne).map(rowOf), other: apart.filter(save => save.ofOther).map(rowOf) }
}

/** Whether a save is another one or leads to it. */
export async function leadsTo(root: string, older: string, newer: string): Promise<boolean> {
  return (await savesApart(root, older, newer, { localOnly: true }))?.one.length === 0
}

type Seen = { row: SaveRow; at: number; ofOne: boolean; ofOther: boolean }

const rowOf = ({ row }: Seen) => row

function placeOf(sorted: Seen[], at: number): number {
  const place = sorted.findIndex(save => save.at > at)
  return place < 0 ? sorted.length : place
}

/** Reads saves by their id, a piece of a line at a time, as the next one asked for is mostly the parent. */
function saveRows(root: string, localOnly: boolean): (id: string) => Promise<SaveRow | undefined> {
  const known = new Map<string, SaveRow>()
  /** Where a piece left off, and how long it was. */
  const goesOn = new Map<string, number>()
  return async id => {
    const count = Math.min(2 * (goesOn.get(id) ?? FIRST_ROWS / 2), MOST_ROWS)
    for (const offline of localOnly ? [true] : [true, false]) {
      if (known.has(id) || (!offline && !(await canAskVault(root)))) break
      const { rows } = await readSaves(root, { count, revision: id }, { offline })
      for (const row of rows) known.set(row.signature, row)
      const next = rows.at(-1)?.parents[0]
      if (next) goesOn.set(next, count)
    }
    return known.get(id)
  }
}

const HISTORY_MS = 600_000

/** The newest save that two saves both come from, looked for among so many before each. */
export async function commonAncestor(root: string, a: string, b: string, depth = 2000): Promise<string | null> {
  const [ofA, ofB] = await Promise.all([savesBefore(root, a, depth), savesBefore(root, b, depth)])
  const known = new Set(ofA.flatMap(row => [row.signature, ...row.parents]))
  return ofB.find(row => known.has(row.signature))?.signature ?? null
}

async function savesBefore(root: string, save: string, depth: number): Promise<SaveRow[]> {
  const read = await readSaves(root, { count: depth, revision: save }, { offline: true, timeoutMs: HISTORY_MS })
  return read.ok ? read.rows : []
}
