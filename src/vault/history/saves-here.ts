import { resolve } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { fewAtATime } from '../../base/pause.ts'
import { isRecent } from '../../base/times.ts'
import { positionEpoch } from '../engine/copy-memos.ts'
import { historyPageQuiet } from './history.ts'
import { HISTORY_PAGE, historyRows } from './history-rows.ts'
import { readPosition, topNumber } from './position.ts'
import { memoisedSave, saveAt } from './save-named.ts'
import { leadsTo } from './saves-apart.ts'

const NOT_HELD_MS = 30_000
const HELD_READS = 4

/** A save that a copy holds it holds for good. */
const heldMemo = new Map<string, Set<string>>()
const notHeldMemo = new Map<string, { epoch: number; at: number; ids: Set<string> }>()

/** Which of these saves the copy holds, in lower case. */
export async function savesHeld(root: string, ids: string[]): Promise<Set<string>> {
  const asked = new Set(ids.map(id => String(id).toLowerCase()).filter(isHash))
  const known = knownHeld(root)
  const absent = knownAbsent(root)
  const open = () => [...asked].filter(id => !known.has(id) && !absent.has(id))
  const noteListed = () => {
    for (const id of open()) if (memoisedSave(root, id)) known.add(id)
  }
  noteListed()
  if (open().length > 0) {
    await historyRows(root, 'all', HISTORY_PAGE)
    noteListed()
  }
  const unread = new Set<string>()
  await fewAtATime(open(), HELD_READS, async id => {
    try {
      if (await isHeld(root, id)) known.add(id)
      else absent.add(id)
    } catch {
      unread.add(id)
    }
  })
  return new Set([...asked].filter(id => known.has(id) || unread.has(id)))
}

/** On the copy's own branch its line tells. On another one, a save that only the vault told of has a high number. */
async function isHeld(root: string, id: string): Promise<boolean> {
  const save = await saveAt(root, id)
  if (!save) return false
  if (await ledHere(root, id)) return true
  const position = await readPosition(root)
  return !position || (save.branchId !== position.branchId && save.version <= position.revisionNumber)
}

/**
 * Whether a save led to the copy's newest one, on its line or through a merge. The save's own record does not tell: an
 * engine that only read of it on the vault has that too.
 */
export async function ledHere(root: string, id: string): Promise<boolean> {
  const save = await saveAt(root, id, { localOnly: true })
  const position = save && (await readPosition(root))
  if (!save || !position) return false
  // Far back on the copy's own line a number finds it at once.
  if (save.version <= topNumber(position)) {
    const [there] = (await historyPageQuiet(root, save.version, 1)).rows.filter(row => !row.side)
    if (there?.signature === save.signature) return true
  }
  return leadsTo(root, save.signature, position.tip)
}

function knownHeld(folder: string): Set<string> {
  const root = resolve(folder)
  const known = heldMemo.get(root) ?? new Set<string>()
  heldMemo.set(root, known)
  return known
}

function knownAbsent(folder: string): Set<string> {
  const root = resolve(folder)
  const epoch = positionEpoch(root)
  let kept = notHeldMemo.get(root)
  if (!kept || kept.epoch !== epoch || !isRecent(kept.at, NOT_HELD_MS))
    notHeldMemo.set(root, (kept = { epoch, at: Date.now(), ids: new Set() }))
  return kept.ids
}
