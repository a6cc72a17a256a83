import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { forgetHistory, type HistoryMemo, historyMemo } from '../engine/copy-memos.ts'
import type { SaveRow } from '../engine/history-records.ts'
import { tellTreeChanged } from '../engine/tree-changes.ts'
import { movesFiles, verbOf } from '../engine/verbs.ts'
import { refreshIncomingOnceFree } from '../history/incoming.ts'
import { refreshVersionCount } from '../history/position.ts'
import { readSaves } from '../history/read-saves.ts'
import { runtime } from '../turns/runtime.ts'
import { watchedAt } from '../watching/watch-tree.ts'

const movedElsewhere = eventList<[copy: string, what: string]>()

/** Told of each copy that another process moved, and by which engine command. */
export const onCopyMovedElsewhere = movedElsewhere.on

/** Another process moved a copy's history: what is remembered of it here is brought up to date, or dropped. */
export async function onCopyMoved(path: string, what = ''): Promise<void> {
  const copy = watchedAt(path) ?? resolve(path)
  await forgetMoved(copy, what)
  void noteSaves(copy).catch(() => {})
  const { incoming = [], incomingBusy } = runtime.get(copy) ?? {}
  // What waited on the vault may be here now.
  if (movesFiles(verbOf(what.split(' '))) && (incoming.length > 0 || incomingBusy))
    void refreshIncomingOnceFree(copy).catch(() => {})
  tellTreeChanged(copy)
  movedElsewhere.tell(copy, what)
}

async function noteSaves(copy: string): Promise<void> {
  const before = runtime.get(copy)?.versionCount
  await refreshVersionCount(copy)
  const entry = runtime.get(copy)
  if (entry && before !== undefined && entry.versionCount! > before) entry.lastVersionAt = Date.now()
}

/** Drops what is remembered of a copy that another process moved; what a new save leaves true of its history stays. */
export async function forgetMoved(copy: string, what: string): Promise<void> {
  if (what === 'stage') return
  const kept = what === 'commit' ? wholeHistories(copy) : new Map<string, HistoryMemo>()
  forgetHistory(copy)
  if (kept.size > 0) await takeNewSave(copy, kept)
}

function wholeHistories(root: string): Map<string, HistoryMemo> {
  const all = `${resolve(root)}|all`
  return new Map([...historyMemo].filter(([key]) => key === all || key.startsWith(`${all}|`)))
}

/** Adds a save made elsewhere to the histories that it follows on; reading a long one again takes seconds. */
async function takeNewSave(root: string, kept: Map<string, HistoryMemo>): Promise<void> {
  const { rows } = await readSaves(root, { count: 2 }, { offline: true })
  const [newest, before] = rows
  if (!newest?.signature || !before) return
  for (const [key, memo] of kept) {
    const current = memo.rows.find(row => row.current)
    // Somebody may have read the history again meanwhile.
    if (!current?.signature || current.signature !== before.signature || historyMemo.has(key)) continue
    historyMemo.set(key, withNewSave(memo, current, newest, Number(/\|(\d+)$/.exec(key)?.[1] ?? 0)))
  }
}

function withNewSave({ rows, more }: HistoryMemo, current: SaveRow, newest: SaveRow, window: number): HistoryMemo {
  const { current: _, ...left } = current
  const top: SaveRow = {
    ...newest,
    ...(current.branch !== undefined && { branch: current.branch }),
    parents: [current.signature],
    current: true,
  }
  const next = [top, ...rows.map(row => (row === current ? left : row))]
  const isCut = window > 0 && next.length > window
  return { at: Date.now(), rows: isCut ? next.slice(0, -1) : next, ...((more || isCut) && { more: true }) }
}
