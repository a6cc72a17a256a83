import { kelm } from '../../engine/kelm.ts'
import { besideRows, kelmRows } from '../../engine/output/output-lines.ts'
import { pathArg } from '../../engine/path-args.ts'
import { NOT_IN_PROJECT, rootFor } from '../file-in-copy.ts'
import { historyRows } from '../history-rows.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../save-named.ts'
import { type SaveRow, ZERO_HASH } from '../save-row.ts'

/** Whether the file is in the copy's current save; false also when that could not be read. */
export async function fileInVersionQuiet(root: string, file: string): Promise<boolean> {
  return (await fileInCurrentSave(root, file)) === 'held'
}

/** The same for who acts on a missing file: tells a save that lacks it from one that could not be read. */
export async function fileInCurrentSave(root: string, file: string): Promise<'held' | 'absent' | 'unread'> {
  const place = rootFor(root, file, false)
  if (!place) return 'absent'
  // As records, which a resident engine answers without a new process.
  const run = await kelm(root, ['--json', 'file', 'info', pathArg(place.rel)], { offline: true })
  const hash = kelmRows<{ hash?: string }>(run.out, 'fileInfo')[0]?.hash
  if (hash && !ZERO_HASH.test(hash)) return 'held'
  return run.ok ? 'absent' : 'unread'
}

export async function fileSizeAt(
  root: string,
  file: string,
  save: string,
): Promise<{ ok: true; size: number } | { ok: false; error: string }> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const place = rootFor(root, file, false)
  if (!place) return { ok: false, error: NOT_IN_PROJECT }
  const args = ['--json', 'file', 'info', '--revision', save, pathArg(place.rel)]
  const { out } = await kelm(root, args, { offline: true })
  const info = kelmRows(out, 'fileInfo').find(({ isFile }) => isFile === true)
  return info ? { ok: true, size: Number(info.size) } : { ok: false, error: besideRows(out).slice(0, 160) || 'no size' }
}

const MOST_SAVES = 2000

/** An earlier save of the copy's own line that has a path which the next one lacks, looked for in few steps. */
export async function lastSaveWith(root: string, path: string): Promise<SaveRow | undefined> {
  const rows = (await historyRows(root, 'current', MOST_SAVES)).filter(row => !row.side)
  const has = async (at: number) => {
    const args = ['--json', 'file', 'info', '--revision', rows[at]!.signature, pathArg(path)]
    const run = await kelm(root, args, { offline: true })
    return kelmRows(run.out, 'fileInfo').some(info => info.isFile === true || info.isDir === true)
  }
  let lacking = 0
  let having = 1
  while (having < rows.length && !(await has(having))) {
    lacking = having
    having = having < rows.length - 1 ? Math.min(2 * having, rows.length - 1) : rows.length
  }
  while (having - lacking > 1 && having < rows.length) {
    const between = Math.floor((lacking + having) / 2)
    if (await has(between)) having = between
    else lacking = between
  }
  return rows[having]
}
