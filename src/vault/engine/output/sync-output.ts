import type { KelmResult } from '../kelm-result.ts'
import { lacksPiece } from './missing-piece.ts'
import { heldOpenWords } from './open-elsewhere.ts'
import { whyStopped } from './why-stopped.ts'
import { told } from './words-in-output.ts'

/** A sync that did not hear the vault. */
export const LOCAL_HISTORY_ONLY = /could not read remote revision.*synchronizing against local history only/i

const WORDS = {
  /** The vault has not merged this copy's saves yet. */
  notMergedYet: /Not a fast-forward: the remote does not hold this copy's saves yet/,
  localHistoryOnly: LOCAL_HISTORY_ONLY,
  /** The engine merged, also when the sync failed then. */
  merged: /performing merge|Starting merge of branch|3-way diff/i,
  filesClash: /\b[1-9]\d* conflicted/i,
  alreadyThere: /Already on branch/i,
  /** The vault's branch has no save. */
  branchEmpty: /Remote latest revision is 0{64}(?![0-9a-f])/i,
  copyMoved: /Synchronizing to revision|Calculating deltas/i,
}

/** What a sync, or a merge of another branch, answers, and what it came to. */
export type SyncRun = ReturnType<typeof syncRun>

export function syncRun({ ok, out }: KelmResult) {
  return {
    ok,
    out,
    ...whyStopped(out),
    ...told(out, WORDS),
    /** It needs a piece of a save that is not here, or there is no such save. */
    lacksPiece: lacksPiece(out),
    /** One sentence for the files that another program holds open, or that can't be read. */
    heldOpen: heldOpenWords(out),
    /** Says which folders the project linked there has nothing for any more. */
    unfilled: out.split('\n').filter(line => / stays as it is: the linked project has no /.test(line)),
  }
}
