import { normalViewPath } from '../../rules/view-lines.ts'
import type { KelmResult } from '../kelm-result.ts'
import { heldOpenWords } from './error-words.ts'
import { bytesIn, jsonLine } from './output-lines.ts'
import { lacksPiece, told, whyStopped } from './why-stopped.ts'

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

/**
 * Reads from the progress of a sync or a clone how many bytes of how many have come. Once all have, the engine may count
 * again what it writes into the files, which is no news.
 */
export function cameSoFar(): (line: string) => { done: number; total: number } | undefined {
  let most = 0
  return line => {
    const [, done, total] = /Syncing \d+\/\d+ files, ([\d.]+ \w+)\/([\d.]+ \w+)/.exec(line) ?? []
    if (!done || !total || bytesIn(done) < most) return undefined
    most = bytesIn(done)
    return { done: most, total: bytesIn(total) }
  }
}

/** The sync can be done. */
export const DONE = 0
/** Files on disk stop the sync: in the way of what comes, or leaving with unsaved changes. */
export const STOPPED_BY_FILES = 44

/** What a sync with a view does or would do. */
export type ViewSyncReading = {
  /** The engine's completion status; -1 when it said none. */
  status: number
  message: string
  /** Files written, bytes brought down and files deleted. */
  files: number
  bytes: number
  deletes: number
  /** Files on disk with other content where something would be written. */
  inTheWay: string[]
  /** Files or folders with unsaved changes that would leave the view. */
  leavingUnsaved: string[]
  out: string
}

/** Reads the output of a `--json sync` with a view. */
export function readViewSync(out: string): ViewSyncReading {
  const reading = { status: -1, message: '', files: 0, bytes: 0, deletes: 0 }
  const inTheWay = new Set<string>()
  const leaving = new Set<string>()
  for (const text of out.split('\n')) {
    const line = text.startsWith('{') ? jsonLine(text) : undefined
    const data = (line?.data ?? {}) as Record<string, unknown>
    if (line?.tagName === 'revisionSyncProgress') {
      reading.files = Number(data.fileUpdateTotal) || 0
      reading.bytes = Number(data.bytesUpdateTotal) || 0
      reading.deletes = Number(data.fileDeleteTotal) || 0
    } else if (line?.tagName === 'log' && typeof data.message === 'string') {
      const blocking = /^File has local changes: (.+) \(incoming size/.exec(data.message)?.[1]
      const unsaved =
        /^Deleted (?:file is currently modified|directory has modified files) in file system: (.+?)[\r\n]*$/.exec(
          data.message,
        )?.[1]
      if (blocking !== undefined) inTheWay.add(normalViewPath(blocking))
      else if (unsaved !== undefined) leaving.add(normalViewPath(unsaved))
    } else if (line?.tagName === 'complete') {
      reading.status = typeof data.status === 'number' ? data.status : -1
      const message = (data.error as { message?: unknown } | null | undefined)?.message
      reading.message = typeof message === 'string' ? message : ''
    }
  }
  return { ...reading, inTheWay: [...inTheWay], leavingUnsaved: [...leaving], out }
}
