import { kelm } from '../../engine/kelm.ts'
import { isListable, withPathList } from '../../engine/path-args.ts'
import { type StageRun, stageAll, stageRun } from '../../engine/stage.ts'
import { LONG_WORK_MS } from '../../engine/time-limits.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import type { SaveMessage } from './save-message.ts'

/** What a save is to take. */
export type ToSave = {
  message: SaveMessage
  /** What changed, when that is known. */
  names?: readonly string[] | null
  /** Project paths: only these are saved. */
  namedPaths?: readonly string[] | undefined
  /** Those of them that leave the project. */
  leaving?: readonly string[] | undefined
  /** The person said yes to a save that deletes a great many files. */
  yes?: boolean | undefined
}

/** Known names spare the engine the reading of the whole folder. Named paths are staged by their commit. */
export async function stageChanges(
  root: string,
  { names, namedPaths }: Pick<ToSave, 'names' | 'namedPaths'>,
): Promise<StageRun> {
  if (namedPaths) return stageRun({ ok: true, out: '' })
  const scan = () => hereElseOnVault(root, offline => stageAll(root, offline))
  if (!names?.length || !names.every(isListable)) return scan()
  const run = (...args: string[]) =>
    hereElseOnVault(root, offline => kelm(root, args, { offline, timeoutMs: LONG_WORK_MS }))
  const known = await withPathList(names, list => run('dirty', '--targets', list))
  return known.ok ? stageRun(await run('stage', '.')) : scan()
}
