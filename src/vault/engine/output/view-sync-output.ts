import { normalViewPath } from '../../rules/view-lines.ts'
import { jsonLine } from './kelm-rows.ts'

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
