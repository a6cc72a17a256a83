import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/kelm-rows.ts'

/**
 * Files of the copy's save that are not in the folder, as its disk can't hold them: saves come from systems that allow other
 * names, or tell them apart by letter case. Nothing counts them as deleted.
 */
export async function leftOutHere(root: string): Promise<string[]> {
  const { ok, out } = await kelm(root, ['--json', 'status'], { offline: true, timeoutMs: 30_000 })
  return ok ? kelmRows<{ path: string }>(out, 'fileLeftOut').map(({ path }) => path) : []
}
