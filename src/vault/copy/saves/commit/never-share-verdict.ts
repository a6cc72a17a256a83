import { join } from 'node:path'
import { statAt } from '../../../../base/files-and-folders.ts'
import { shellWord } from '../../../../base/shell-word.ts'
import { kelm } from '../../../engine/kelm.ts'
import { kelmRows } from '../../../engine/output/output-lines.ts'
import { unsavableAt, unsavableWhy } from '../../../engine/output/unsavable.ts'
import { pathArg } from '../../../engine/path-args.ts'
import { fileHistoryQuiet } from '../../../history/files-at-saves/file-history.ts'
import { lastSaveWith } from '../../../history/files-at-saves/file-in-save.ts'
import { neverSharedNorKey } from '../../../never-share/is-never-shared.ts'
import { holdsSecretsAt } from '../../../never-share/nothing-preset.ts'
import { stillUnshared } from '../../../never-share/still-unshared.ts'
import { heldOutAmong } from '../../clashes/beside/held-out-of-saves.ts'

/** Of a path that was left out after it had been saved. */
export const SHARED_NO_MORE =
  'shared no more: the never-share rules keep it out of new saves, and earlier ones still hold it'

type NeverShareVerdict = {
  /** The rules keep the path out and no save holds it. */
  neverShared: boolean
  /** Absent when the history could not be read. */
  inHistory?: boolean
  /** The project shares keys and environment files too. */
  holdsSecrets: boolean
  words: string
}

/** Whether one path is shared, and why. */
export async function neverShareVerdict(root: string, path: string): Promise<NeverShareVerdict> {
  const holdsSecrets = holdsSecretsAt(root)
  const onDisk = statAt(join(root, path))
  const test = neverSharedNorKey(root)
  // What is not there may be meant either way.
  const ruledOut = onDisk ? test(path, onDisk.isDirectory()) : test(path, false) || test(path, true)
  const isSaved = await isInSave(root, path)
  const inHistory = onDisk?.isDirectory()
    ? isSaved || (await lastSaveWith(root, path)) !== undefined
    : await wasSaved(root, path)
  return {
    neverShared: ruledOut && inHistory === false,
    ...(inHistory !== undefined && { inHistory }),
    holdsSecrets,
    words:
      stillUnsharedWords(root, path) ??
      ((!ruledOut && !inHistory && (unsavableWords(root, path) ?? (await heldOutWords(root, path)))) ||
        verdictWords(holdsSecrets, ruledOut, inHistory, isSaved)),
  }
}

function stillUnsharedWords(root: string, path: string): string | undefined {
  const held = stillUnshared(root).find(one => path === one || `${path}/`.startsWith(one))
  return (
    held &&
    `not shared: nothing else keeps ${held} out of saves any more, and yours stays here until you save it by name (\`quarn commit ${shellWord(held)}\`)`
  )
}

function unsavableWords(root: string, path: string): string | undefined {
  const unsavable = unsavableAt(root, path)
  return unsavable && `never shared: ${unsavableWhy(unsavable)}, so no save can hold it`
}

async function heldOutWords(root: string, path: string): Promise<string | undefined> {
  const [first] = await heldOutAmong(root, [path])
  return first && `not shared by a save of every change: ${first.why} (${first.how})`
}

async function wasSaved(root: string, path: string): Promise<boolean | undefined> {
  try {
    return (await fileHistoryQuiet(root, path, { limit: 1, gone: true, merged: true })).length > 0
  } catch {
    return undefined
  }
}

/** Whether the save that the copy is on has the path. */
async function isInSave(root: string, path: string): Promise<boolean | undefined> {
  const run = await kelm(root, ['--json', 'file', 'info', pathArg(path)], { offline: true })
  return run.ok ? kelmRows(run.out, 'fileInfo').length > 0 : undefined
}

function verdictWords(
  holdsSecrets: boolean,
  ruledOut: boolean,
  inHistory: boolean | undefined,
  isSaved: boolean | undefined,
): string {
  if (!ruledOut && holdsSecrets)
    return 'shared: this project holds what its people put in it, no file is kept back (its never-share list is the Nothing preset)'
  if (!ruledOut && inHistory) return 'shared: a version holds it and every save keeps it'
  if (!ruledOut) return 'shared by the next save: nothing keeps it out'
  if (inHistory === undefined) return 'never shared by the rules: whether a version holds it could not be read'
  if (inHistory && isSaved === false) return SHARED_NO_MORE
  return inHistory
    ? 'shared: saved before this rule, and every save keeps sharing it; remove it from the project to stop'
    : 'never shared: the never-share rules keep it out, and no version holds it'
}
