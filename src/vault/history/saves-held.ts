/*
 * Tells which saves a copy holds, cheapest source first: what earlier calls found, then lists
 * already in memory, then a lookup per id. Found saves stay known, while absent ones are forgotten
 * after a time or when the copy's position epoch changes.
 */
import { resolve } from 'node:path'
import { positionEpoch } from '../engine/copy-memos.ts'
import { readPosition } from './position.ts'
import { memoisedLists, saveAt } from './save-at.ts'

const NOT_HELD_MS = 30_000
const READS_AT_ONCE = 4

/** A save that a copy holds it holds for good. */
const held = new Map<string, Set<string>>()
const notHeld = new Map<string, { epoch: number; at: number; ids: Set<string> }>()

/** Which of these saves the copy holds, in lower case. */
export async function savesHeld(copy: string, ids: string[]): Promise<Set<string>> {
  const asked = new Set(ids.map(id => String(id).toLowerCase()).filter(id => /^[0-9a-f]{64}$/.test(id)))
  const known = knownHeld(copy)
  for (const rows of memoisedLists(copy)) for (const row of rows) if (asked.has(row.signature)) known.add(row.signature)
  const absent = knownAbsent(copy)
  const answer = new Set([...asked].filter(id => known.has(id)))
  // Ids still known as absent are neither looked up again nor put in the answer.
  const open = [...asked].filter(id => !known.has(id) && !absent.has(id))
  for (let at = 0; at < open.length; at += READS_AT_ONCE) {
    const batch = open.slice(at, at + READS_AT_ONCE)
    await Promise.all(
      batch.map(async id => {
        // A failed lookup enters neither memo: the id is answered as held this time and looked up
        // again next time.
        const found = await isHeld(copy, id).catch(() => 'unread' as const)
        if (found === true) known.add(id)
        if (found === false) absent.add(id)
        else answer.add(id)
      }),
    )
  }
  return answer
}

async function isHeld(copy: string, id: string): Promise<boolean> {
  if (await saveAt(copy, id, { localOnly: true })) return true
  const onVault = await saveAt(copy, id)
  if (!onVault) return false
  const position = await readPosition(copy)
  // Not found locally, a save counts as held if its number is not above the copy's: at 40, save 38
  // does, 41 does not.
  return !position || onVault.version <= position.revisionNumber
}

function knownHeld(copy: string): Set<string> {
  const path = resolve(copy)
  const known = held.get(path) ?? new Set<string>()
  held.set(path, known)
  return known
}

function knownAbsent(copy: string): Set<string> {
  const path = resolve(copy)
  const epoch = positionEpoch(path)
  let kept = notHeld.get(path)
  // Age runs from the set's creation, so adding an id does not prolong it.
  if (!kept || kept.epoch !== epoch || Date.now() - kept.at > NOT_HELD_MS)
    notHeld.set(path, (kept = { epoch, at: Date.now(), ids: new Set() }))
  return kept.ids
}

export function resetForTests(): void {
  held.clear()
  notHeld.clear()
}
