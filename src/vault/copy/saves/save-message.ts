import { copyStatus } from '../../engine/copy-status.ts'
import type { StageRun } from '../../engine/stage.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { JOURNAL_MOST, type PendingChanges } from './quiet-time.ts'

/** The words of saves for which nobody gave any; those made by themselves count their files. */
export const SAVED_BY_YOU = 'saved by you'
export const WHILE_AWAY = 'auto: changes while away'

/** The words of a save, or what makes them of the number of files in it, as far as that is known. */
export type SaveMessage = string | ((files: number | undefined) => string)

export async function saveMessage(root: string, message: SaveMessage, staged: StageRun): Promise<string> {
  if (typeof message === 'string') return message
  // What saves hold out was staged and counted, and is unstaged again.
  const isExact = (await heldOutOfSaves(root)).length === 0
  return message(isExact ? staged.files : (await copyStatus(root)).staged.length || undefined)
}

/** The message of a save that nobody asked for. How many files it holds is known once they are staged. */
export function automaticSaveMessage({ names, overflow }: PendingChanges, files = names.length): string {
  return `checkpoint: ${changesInWords(files, overflow)}`
}

function changesInWords(files: number, overflow: PendingChanges['overflow']): string {
  if (overflow === 'watch') return 'files changed faster than the watch could name them'
  if (overflow === 'most') return `more than ${JOURNAL_MOST.toLocaleString('en-US')} files`
  return files === 1 ? '1 file' : `${files} files`
}
