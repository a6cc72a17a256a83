/*
 * Finds an earlier save that holds a path by doubling its steps back until one has it, then
 * halving the gap.
 */
import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/output/kelm-rows.ts'
import { pathArg } from '../../engine/path-args.ts'
import { historyRows } from '../history-rows.ts'
import type { SaveRow } from '../save-row.ts'

const MOST_SAVES = 2000

/** An earlier save of the copy's own line that has a path which the next one lacks, looked for in few steps. */
export async function lastSaveWith(root: string, path: string): Promise<SaveRow | undefined> {
  const rows = (await historyRows(root, 'current', MOST_SAVES)).filter(row => !row.side)
  const has = async (at: number) => {
    const args = ['--json', 'file', 'info', '--revision', rows[at]!.signature, pathArg(path)]
    const run = await kelm(root, args, { offline: true })
    return kelmRows(run.out, 'fileInfo').some(info => info.isFile === true || info.isDir === true)
  }
  // Row 0 is taken to lack the path and is not asked.
  let lacking = 0
  let having = 1
  while (having < rows.length && !(await has(having))) {
    lacking = having
    having = having < rows.length - 1 ? Math.min(2 * having, rows.length - 1) : rows.length
  }
  // With row 4 lacking and row 8 having, it asks 6, then 5 if 6 has it. When none has it, `having`
  // is the row count and the result is undefined.
  while (having - lacking > 1 && having < rows.length) {
    const between = Math.floor((lacking + having) / 2)
    if (await has(between)) having = between
    else lacking = between
  }
  return rows[having]
}
