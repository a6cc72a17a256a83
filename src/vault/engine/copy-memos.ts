import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { isRecent } from '../../base/times.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { askService, readServiceFile, serviceAlive } from '../service-calls/ask-service.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { fromAbove } from './from-above.ts'
import type { BranchAnswer, BranchGraph, PositionRecord, SaveRow } from './history-records.ts'
import type { KelmResult } from './kelm-result.ts'
import { movesHistory, type Verb, verbOf } from './verbs.ts'

const MEMO_MS = 20_000

export type HistoryMemo = { at: number; rows: SaveRow[]; more?: boolean }

/** History reads, by the copy's resolved path, a bar and the read's own key. */
export const historyMemo = new Map<string, HistoryMemo>()
/** Pages by number, by the copy's resolved path, a bar and the page's own key; the oldest first. */
export const pageMemo = new Map<string, SaveRow[]>()
/** The name of the branch a copy is on, by its resolved path; so are the memos below. */
export const currentMemo = new Map<string, { at: number; branch: string }>()
export const branchMemo = new Map<string, { at: number; answer: BranchAnswer }>()
export const graphMemo = new Map<string, { at: number; graph: BranchGraph }>()
type ReadShortlyBefore<Answer> = Map<string, { at: number; value: Promise<Answer> }>
/** Positions, settled or still being read. */
export const positionMemo: ReadShortlyBefore<PositionRecord> = new Map()
/** What the engine lists of links, likewise. */
export const linksMemo: ReadShortlyBefore<KelmResult> = new Map()

const epochs = new Map<string, number>()

/** Grows each time the copy's history may have moved; a read that saw it grow is not to be kept. */
export function positionEpoch(root: string): number {
  return epochs.get(resolve(root)) ?? 0
}

/** Drops what is remembered of a copy's history. A branch switch leaves the list of branches as it was. */
export function forgetHistory(folder: string, keepBranches = false): void {
  const root = resolve(folder)
  for (const memo of [historyMemo, pageMemo])
    for (const key of memo.keys()) if (key.startsWith(`${root}|`)) memo.delete(key)
  currentMemo.delete(root)
  forgetShortlyBefore(root)
  epochs.set(root, positionEpoch(root) + 1)
  if (keepBranches) return
  branchMemo.delete(root)
  graphMemo.delete(root)
}

/** Drops what one engine run told everybody who asked within a moment. */
export function forgetShortlyBefore(root: string): void {
  for (const memo of [positionMemo, linksMemo]) memo.delete(root)
}

const SHORTLY_MS = 2000

/** Reads something of a copy. One engine run serves everyone who asks within 2 s, while the copy stays where it is. */
export async function readOnceShortly<Answer>(
  memo: ReadShortlyBefore<Answer>,
  root: string,
  readNow: () => Promise<Answer>,
  isRead: (answer: Answer) => boolean,
): Promise<Answer> {
  const kept = memo.get(root)
  if (kept && isRecent(kept.at, SHORTLY_MS)) return kept.value
  const epoch = positionEpoch(root)
  const read = { at: Date.now(), value: readNow() }
  memo.set(root, read)
  let isForOthers = false
  try {
    const answer = await read.value
    isForOthers = isRead(answer) && positionEpoch(root) === epoch
    return answer
  } finally {
    // A read that a change of the history overtook, or that found nothing, is not for the next caller.
    if (!isForOthers && memo.get(root) === read) memo.delete(root)
  }
}

/** Drops every copy's history rows, branch lists, current branches and branch graphs. */
export function forgetAllMemos(): void {
  for (const memo of [historyMemo, branchMemo, currentMemo, graphMemo]) memo.clear()
}

/** Whether a memo taken at `at` may still be used: for 20 s, or without limit while every change is reported here. */
export function memoFresh(root: string, at: number, now = Date.now()): boolean {
  return fromAbove().hearsOfEveryMove(root) || isRecent(at, MEMO_MS, now)
}

const movedByService = eventList<[copy: string, what: string]>()

/** Told in the background service of each copy that it moved itself. */
export const onMovedByService = movedByService.on

/** Drops what is remembered of a copy when a run can move its history; a switch leaves the list of branches as it was. */
export function forgetMovedBy(root: string, run: Verb): void {
  if (movesHistory(run)) forgetHistory(root, run.verb === 'branch' && run.sub === 'switch')
  if (run.verb === 'link' && run.sub !== 'list') linksMemo.delete(resolve(root))
}

/** Tells the other processes of a run that moved a copy's history. What is remembered of it here went when the run ended. */
export async function announceMoved(root: string, args: readonly string[]): Promise<void> {
  const run = verbOf(args)
  if (run.verb === 'clone' || !movesHistory(run)) return
  await tellOthers(root, run.verb === 'branch' ? `branch ${run.sub}`.trim() : run.verb)
}

const TOLD_MS = 500

/** Tells the background service, and by it every linked process, which command was carried out on a copy. */
export async function tellOthers(root: string, what: string): Promise<void> {
  const path = resolve(root)
  if (isServiceProcess()) {
    movedByService.tell(path, what)
    return
  }
  try {
    const service = readServiceFile(vaultHost().userDataDir())
    if (service && serviceAlive(service))
      await askService(service, 'POST', '/v1/moved', { path, what, pid: process.pid }, TOLD_MS)
  } catch {}
}

export function resetForTests(): void {
  forgetAllMemos()
  for (const memo of [pageMemo, positionMemo, linksMemo]) memo.clear()
  epochs.clear()
}
