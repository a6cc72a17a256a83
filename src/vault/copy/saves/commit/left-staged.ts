import { copyStatus } from '../../../engine/copy-status.ts'
import type { WhyStopped } from '../../../engine/output/why-stopped.ts'
import { unstageAll } from '../../../engine/stage.ts'

/** Makes a run that moves the copy, past what a save that was cut short left staged in the engine. */
export async function pastLeftStaged<Run extends { ok: boolean } & Pick<WhyStopped, 'mayHaveClashed'>>(
  root: string,
  run: () => Promise<Run>,
): Promise<Run> {
  const first = await run()
  if (first.ok || !first.mayHaveClashed) return first
  return (await dropLeftStaged(root)).dropped ? run() : first
}

export async function dropLeftStaged(root: string): Promise<{ dropped: boolean }> {
  const status = await copyStatus(root)
  return { dropped: status.staged.length > 0 && !status.mergeWaits && (await unstageAll(root)).ok }
}
