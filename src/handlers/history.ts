import { resolve } from 'node:path'
import { refused } from '../base/refused.ts'
import type { historyChannels } from '../channels/history.ts'
import type { HandlersOf } from '../channels/table.ts'
import { olderHistoryWords } from '../vault/history/older-history.ts'
import {
  atSavePath,
  fileAtRevision,
  fileAtStreams,
  fileDiff,
  fileHistory,
  fileSizeAt,
  getHistory,
  getHistoryWindow,
  historyPage,
  historyTally,
  howItStands,
  projectFreshness,
  projectStatus,
  readPick,
  refreshIncoming,
  resolveAuthors,
  revisionBytes,
  revisionFileSizes,
  saveAtTime,
  versionDiff,
} from '../vault/index.ts'
import { takeToldNext, takeUpLeft } from '../vault/turns/left-behind.ts'
import { caught, notAProject, olderRefusal, olderSaid } from './wrap-handlers.ts'

const noRows = (refusal: string) => ({ rows: [], tipNumber: 0, branch: '', more: false, refusal })

export const historyHandlers = {
  vaultHistory: getHistory,
  vaultHistoryWindow: olderSaid(getHistoryWindow, noRows),
  vaultHistoryPage: olderSaid(historyPage, noRows),
  vaultHistoryAtTime: saveAtTime,
  vaultHistoryTally: historyTally,
  vaultResolveAuthors: async ids => {
    const said = await caught(async () => ({ ok: true as const, accounts: await resolveAuthors(ids) }))()
    return said.ok ? said : { ...said, accounts: {} }
  },
  // A person's own saves are merged into others' as soon as those come.
  vaultFileHistory: (project, file) => fileHistory(project, file, { merged: true }),
  vaultFileAt: olderSaid(fileAt, olderRefusal),
  vaultFileDiff: olderSaid((project, file, from, to, root, context) => {
    const refusal = notAProject(project, root)
    return refusal ? refused(refusal) : fileDiff(project, file, from, to, root, context)
  }, olderRefusal),
  vaultVersionDiff: olderSaid(versionDiff, olderRefusal),
  vaultRevisionBytes: revisionBytes,
  vaultRevisionFileSizes: revisionFileSizes,
  vaultFileSizeAt: fileSizeAt,
  vaultDirty: olderSaid(changes, olderRefusal),
  vaultFreshness: projectFreshness,
  vaultCheckRemote: refreshIncoming,
} satisfies HandlersOf<typeof historyChannels>

/**
 * Also tells whether a staging list keeps the project from saving by itself, what else the copy stands in, and once what
 * became of a command that was cut short there.
 */
async function changes(project: string) {
  await takeUpLeft(resolve(project))
  const status = await projectStatus(project)
  if (!status.ok) return status
  const standing = await howItStands(resolve(project), 'older', 'unsent', 'outside', 'heldOut')
  return {
    ...status,
    isStaging: readPick(project).length > 0,
    standing,
    olderHistory: standing.unsent.length === 0 ? await olderHistoryWords(resolve(project)) : undefined,
    told: takeToldNext(resolve(project)),
  }
}

/** Large media of the cloud is streamed; any other file is written out as it was at the save. */
async function fileAt(project: string, file: string, save: string, root?: string) {
  const refusal = notAProject(project, root)
  if (refusal) return refused(refusal)
  const streams = !root && (await fileAtStreams(project, file, save).catch(() => false))
  return streams
    ? { ok: true as const, path: atSavePath(project, save, file) }
    : fileAtRevision(project, file, save, root)
}
