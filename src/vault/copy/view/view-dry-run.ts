import { firstFew } from '../../../base/first-few.ts'
import { heldOpenWords } from '../../engine/held-open.ts'
import { kelm } from '../../engine/kelm.ts'
import { jsonLine } from '../../engine/kelm-rows.ts'
import { engineSaid } from '../../engine/said.ts'
import { scrubKelm } from '../../engine/scrub.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { normalViewPath } from '../../rules/view-lines.ts'

export const STAGED_WORDS =
  'some files are staged for the next save (`quarn add`): save them, or unstage them (`quarn unstage .`), then change what this copy keeps'
export const BOTH_WAYS_WORDS =
  'these rules were written by hand, and the change both takes in more and leaves some out, which cannot be done safely in one step: leave out what goes first (sparse-checkout --remove), then take in what comes (--add)'

/** Another process changed the view since this change of it was worked out. */
export const CHANGED_MEANWHILE = {
  ok: false as const,
  error: 'what this copy keeps was changed from elsewhere meanwhile: ask again',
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

/** Asks the engine what syncing the copy's save again under the view in this file would do. */
export async function viewSyncDry(root: string, save: string, viewFile: string): Promise<ViewSyncReading> {
  const args = ['--json', '--dry-run', 'sync', save, '--view', viewFile]
  let run = await kelm(root, args, { offline: true, timeoutMs: 600_000 })
  if (engineSaid(run.out, 'cannot read without a piece') && isPublished(root))
    run = await kelm(root, args, { timeoutMs: 600_000 })
  return readViewSync(run.out)
}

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

export type ViewSyncRefusal = { code?: string; error: string }

/** Why a sync with such a reading cannot be done. */
export function viewSyncRefusal(reading: ViewSyncReading): ViewSyncRefusal {
  if (isStagedRefusal(reading)) return { code: 'staged', error: STAGED_WORDS }
  const plain = reading.out.split('\n').filter(line => !line.startsWith('{'))
  const heldOpen = heldOpenWords([reading.message, ...plain].join('\n'))
  if (heldOpen) return { code: 'in_use', error: heldOpen }
  if (reading.leavingUnsaved.length > 0) return { code: 'both_ways', error: BOTH_WAYS_WORDS }
  if (reading.status === STOPPED_BY_FILES && reading.inTheWay.length > 0) {
    const them = reading.inTheWay.length > 1 ? 'them' : 'it'
    const error = `${firstFew(reading.inTheWay)} could not be set aside out of the way: close what holds ${them} and try again`
    return { code: 'in_use', error }
  }
  const detail = (scrubKelm(plain.join('\n')) || reading.message).slice(0, 200) || 'kelm said nothing'
  return { error: `what this copy would take in could not be read (${detail}): nothing moved` }
}

export function isStagedRefusal({ status, message }: ViewSyncReading): boolean {
  return status === 3 && /staged state/i.test(message)
}
