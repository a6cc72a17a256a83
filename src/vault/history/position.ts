import { resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import { currentMemo, forgetHistory, positionEpoch, positionMemo, readOnceShortly } from '../engine/copy-memos.ts'
import type { LeftOutFile, Position, PositionRecord } from '../engine/history-records.ts'
import { type KelmOptions, kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { runtime } from '../turns/runtime.ts'
import { inViewTest } from './view-rules-file.ts'

export type { Position } from '../engine/history-records.ts'

/** Said when a copy's position is not to be had. */
export const UNREAD_POSITION = 'could not read which save this copy is on'

/** Where the copy stands, or null when the engine names no save. One engine run serves everyone who asks within 2 s. */
export async function readPosition(folder: string): Promise<Position | null> {
  return (await readRecord(folder)).position
}

/**
 * Files of the copy's save and view that are not in the folder: saves come from systems that allow other names, or tell them
 * apart by letter case, and the cloud's disk may lose a text. Nothing counts them as deleted.
 */
export async function leftOutHere(folder: string): Promise<LeftOutFile[]> {
  const { leftOut } = await readRecord(folder)
  if (leftOut.length === 0) return []
  const inView = inViewTest(resolve(folder))
  return leftOut.filter(({ path }) => inView(path))
}

function readRecord(folder: string): Promise<PositionRecord> {
  const root = resolve(folder)
  return readOnceShortly(
    positionMemo,
    root,
    () => readRecordNow(root),
    ({ position }) => position !== null,
  )
}

/** Where the copy stands, asked of the engine afresh. */
export async function readPositionNow(folder: string): Promise<Position | null> {
  return (await readRecordNow(resolve(folder))).position
}

/** Whether somebody took the copy to an earlier save than its branch's newest one here. */
export async function isGoneBack(root: string): Promise<boolean> {
  const position = await readPositionNow(root)
  return Boolean(position?.tip) && position?.tip !== position?.revision
}

async function readRecordNow(root: string): Promise<PositionRecord> {
  const epoch = positionEpoch(root)
  const record = await positionRecord(root)
  const { position } = record
  // What a change of the history overtook tells nothing of the copy as it is now.
  if (position && positionEpoch(root) === epoch) {
    noticeMove(root, position)
    if (position.branchName) currentMemo.set(root, { at: Date.now(), branch: position.branchName })
  }
  return record
}

/** Where each copy was seen last, and what its history's epoch was then. */
const lastSeen = new Map<string, { epoch: number; place: string }>()

/** A copy that stands elsewhere though this process did not move it was moved by another: what is remembered goes. */
function noticeMove(path: string, { branchName, revision, tip, remote }: Position): void {
  const place = [branchName, revision, tip, remote].join('\n')
  const last = lastSeen.get(path)
  if (last && last.epoch === positionEpoch(path) && last.place !== place) forgetHistory(path)
  lastSeen.set(path, { epoch: positionEpoch(path), place })
}

const NO_SAVE = /^0*$/

export async function positionRecord(root: string, options: KelmOptions = {}): Promise<PositionRecord> {
  const run = await kelm(root, ['--json', 'status'], { offline: true, ...options })
  const [status = {}] = kelmRows(run.out, 'repositoryStatusRevision')
  const text = (field: string) => (typeof status[field] === 'string' ? status[field] : '')
  const save = (field: string) => (NO_SAVE.test(text(field)) ? undefined : text(field))
  const heard = status.remoteAvailable === 1 && status.remoteAuthorized === 1
  return {
    position: text('revision') === '' ? null : positionOf(status, text, save),
    newestHere: save('revisionLocal'),
    ahead: heard && typeof status.isLocalAhead === 'number' ? status.isLocalAhead : undefined,
    leftOut: kelmRows<LeftOutFile>(run.out, 'fileLeftOut').map(({ path, isLost }) => ({ path, isLost })),
  }
}

function positionOf(
  status: Record<string, unknown>,
  text: (field: string) => string,
  save: (field: string) => string | undefined,
): Position {
  const number = (field: string) => (typeof status[field] === 'number' ? status[field] : 0)
  const [tip, remote] = [save('revisionLocal'), save('revisionRemote')]
  return {
    branchName: text('branchName'),
    revision: text('revision'),
    revisionNumber: number('revisionNumber'),
    tip: tip ?? text('revision'),
    tipNumber: number(tip ? 'revisionLocalNumber' : 'revisionNumber'),
    ...(text('branch') && { branchId: text('branch') }),
    ...(remote && { remote, remoteNumber: number('revisionRemoteNumber') }),
  }
}

/** The position of a folder that may be no copy. */
export async function vaultPosition(root: string): Promise<Position | null> {
  return hasDot(root) ? readPosition(root) : null
}

/** The id of the branch that a copy is on, in lower case as the vault takes it; null when it cannot be read. */
export async function branchIdOf(root: string): Promise<string | null> {
  const id = (await readPosition(root).catch(() => null))?.branchId?.toLowerCase() ?? ''
  return isId(id) ? id : null
}

/** How many saves the copy's branch holds, or null when no position can be read. */
export async function saveCount(root: string): Promise<number | null> {
  const position = await readPosition(root)
  return position && topNumber(position)
}

export function topNumber(position: Position): number {
  return Math.max(position.tipNumber, position.revisionNumber)
}

/** Renews the save number in the project's runtime record; nothing for a project without one. */
export async function refreshVersionCount(project: string): Promise<void> {
  if (!runtime.has(project)) return
  const position = await readPosition(project)
  const entry = runtime.get(project)
  if (position && entry) entry.versionCount = position.revisionNumber
}

export function resetForTests(): void {
  lastSeen.clear()
}
