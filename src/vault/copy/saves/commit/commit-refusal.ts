import { localTime } from '../../../../base/times.ts'
import { detailSaid, OLDER_FORMAT_WORDS } from '../../../engine/older-saves.ts'
import { type CommitRun, commitRefusedFor } from '../../../engine/output/commit-output.ts'
import { refusalLineOf, scrubKelm } from '../../../engine/output/error-words.ts'
import { readPositionNow } from '../../../history/position.ts'
import { saveAt } from '../../../history/save-named.ts'

/** A failed commit in words for the person. */
export async function commitFailDetail(root: string, { noSave, out }: CommitRun): Promise<string> {
  return noSave === 'branch moved on' ? behindWords(root) : commitRefusal(out)
}

/** Why a copy that stands behind its branch can't save. */
export async function behindWords(root: string): Promise<string> {
  const ahead = await branchAheadWords(root).catch(() => undefined)
  return (
    ahead ??
    "Can't save yet: this folder is on an older version of its branch, and the branch has moved on. Catch up to the latest first, then save again. Your edits stay in the folder."
  )
}

async function branchAheadWords(root: string): Promise<string | undefined> {
  const position = await readPositionNow(root)
  const tip = position && (await saveAt(root, position.tip))
  if (!tip || tip.version <= position.revisionNumber) return undefined
  const saved = [savedBy(tip.author), localTime(tip.date)].filter(Boolean).join(', ')
  return `Can't save yet: this folder is on v${position.revisionNumber} of ${position.branchName}, and ${position.branchName} has moved on to v${tip.version} (saved by ${saved}). Catch up to v${tip.version} first, then save again. Your edits stay in the folder.`
}

function savedBy(author: string | undefined): string {
  return author?.split(/[<@]/, 1)[0]?.trim() || author || 'you'
}

/** The words of a refused save. */
export function commitRefusal(out: string): string {
  const older = detailSaid(out)
  if (older !== out) return older
  const reason = commitRefusedFor(out)
  return reason ? `the save was refused: ${reason}` : scrubKelm(out).slice(0, 200)
}

/** One line for a refused reset or restore; `what` is for example "the restore". */
export function refusalLine(out: string, what: string): string {
  return detailSaid(out) === out ? refusalLineOf(out, what) : OLDER_FORMAT_WORDS
}

export function notSaved(why: string): { ok: false; out: string } {
  return { ok: false, out: `the save was not made: ${why}` }
}
