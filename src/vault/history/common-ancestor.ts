import { kelm } from '../engine/kelm.ts'
import { parseHistoryJson, type SaveRow } from './save-row.ts'

const HISTORY_MS = 600_000

/** The newest save that two saves both come from, looked for among so many before each. */
export async function commonAncestor(root: string, a: string, b: string, depth = 2000): Promise<string | null> {
  const [ofA, ofB] = await Promise.all([savesBefore(root, a, depth), savesBefore(root, b, depth)])
  const known = new Set(ofA.flatMap(row => [row.signature, ...row.parents]))
  return ofB.find(row => known.has(row.signature))?.signature ?? null
}

async function savesBefore(root: string, save: string, depth: number): Promise<SaveRow[]> {
  const run = await kelm(root, ['--json', 'history', String(depth), '--revision', save], {
    offline: true,
    timeoutMs: HISTORY_MS,
  })
  return run.ok ? parseHistoryJson(run.out, root) : []
}
