import { kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { lacksPiece } from './output/missing-piece.ts'
import { stagedAdditions, stagedDeletions, stagedFileCount } from './output/stage-summary.ts'
import { unheldIn } from './output/unsavable.ts'
import { LONG_WORK_MS } from './time-limits.ts'

/** What a stage answers, and what it came to. */
export type StageRun = ReturnType<typeof stageRun>

export function stageRun({ ok, out }: KelmResult) {
  return {
    ok,
    out,
    nothingThere: /Invalid path/.test(out),
    lacksPiece: lacksPiece(out),
    /** How many files are staged; nothing when it did not say. */
    files: stagedFileCount(out),
    added: stagedAdditions(out),
    deleted: stagedDeletions(out),
    unheld: unheldIn(out),
  }
}

/** Leaves nothing staged. */
export function unstageAll(root: string): Promise<KelmResult> {
  return kelm(root, ['unstage', '.'], { offline: true })
}

/** Stages every change of a copy, found by reading its whole folder. */
export async function stageAll(root: string, offline = true): Promise<StageRun> {
  return stageRun(await kelm(root, ['stage', '.', '--scan'], { offline, timeoutMs: LONG_WORK_MS }))
}
