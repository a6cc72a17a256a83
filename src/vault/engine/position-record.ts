/*
 * Asks the engine for the status of a copy and turns its one status row into a PositionRecord.
 * Small readers check the type of each field, so an absent or odd field becomes empty text, zero
 * or undefined.
 */
import type { Position, PositionRecord } from './history-records.ts'
import { type KelmOptions, kelm } from './kelm.ts'
import { kelmRows } from './output/kelm-rows.ts'

/**
 * Matches empty text as well as zeros alone, so both come out as undefined.
 */
const NO_SAVE = /^0*$/

export async function positionRecord(root: string, options: KelmOptions = {}): Promise<PositionRecord> {
  // The caller's options are spread last and can therefore override `offline`.
  const run = await kelm(root, ['--json', 'status'], { offline: true, ...options })
  const [status = {}] = kelmRows(run.out, 'repositoryStatusRevision')
  const text = (field: string) => (typeof status[field] === 'string' ? status[field] : '')
  const save = (field: string) => (NO_SAVE.test(text(field)) ? undefined : text(field))
  // Without both flags `ahead` stays undefined, which means unknown and not zero.
  const heard = status.remoteAvailable === 1 && status.remoteAuthorized === 1
  return {
    position: text('revision') === '' ? null : positionOf(status, text, save),
    newestHere: save('revisionLocal'),
    ahead: heard && typeof status.isLocalAhead === 'number' ? status.isLocalAhead : undefined,
    leftOut: kelmRows<{ path: string }>(run.out, 'fileLeftOut').map(({ path }) => path),
  }
}

function positionOf(
  status: Record<string, unknown>,
  text: (field: string) => string,
  save: (field: string) => string | undefined,
): Position {
  // The tip and its number must fall back together, or the number would belong to another save.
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
