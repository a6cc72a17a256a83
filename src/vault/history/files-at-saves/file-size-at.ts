/*
 * Asks the engine offline for the size in bytes that one file had at one save, once the save id
 * and the path have passed their checks.
 */
import { kelm } from '../../engine/kelm.ts'
import { besideRows, kelmRows } from '../../engine/output/kelm-rows.ts'
import { pathArg } from '../../engine/path-args.ts'
import { NOT_IN_PROJECT, rootFor } from '../file-in-copy.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../save-id-text.ts'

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
  // A row that is not a file's is passed over, so asking for a folder ends in an error.
  const info = kelmRows(out, 'fileInfo').find(({ isFile }) => isFile === true)
  return info ? { ok: true, size: Number(info.size) } : { ok: false, error: besideRows(out).slice(0, 160) || 'no size' }
}
