import { kelm } from '../../engine/kelm.ts'
import { pathArg } from '../../engine/path-args.ts'
import { fileInFolder, NOT_IN_PROJECT, rootFor } from '../file-in-copy.ts'
import { hereElseOnVault } from '../here-else-on-vault.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../save-id-text.ts'

type FileDiff = { ok: true; diff: string } | { ok: false; error: string }

/** The unified diff of one file between two saves, or against the file on disk. */
export async function fileDiffQuiet(
  root: string,
  file: string,
  source?: string,
  target?: string,
  runFolder?: string,
  context?: number,
): Promise<FileDiff> {
  if ([source, target].some(id => id && !isSaveIdText(id))) return { ok: false, error: BAD_SAVE_ID }
  // Between saves also a file is compared that is no longer on disk.
  const place = runFolder?.trim()
    ? fileInFolder(runFolder, file)
    : (rootFor(root, file) ?? (source && target ? rootFor(root, file, false) : null))
  if (!place) return { ok: false, error: NOT_IN_PROJECT }
  const args = ['diff', pathArg(place.rel)]
  if (source) args.push('--source', source)
  if (target) args.push('--target', target)
  if (context !== undefined && Number.isFinite(context)) args.push('-U', String(Math.max(0, Math.trunc(context))))
  const run = await hereElseOnVault(place.root, offline => kelm(place.root, args, { offline }))
  return run.ok ? { ok: true, diff: run.out } : { ok: false, error: run.out.slice(0, 400) }
}
