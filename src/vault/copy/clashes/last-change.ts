import { join, resolve } from 'node:path'
import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/kelm-rows.ts'
import { isPublished } from '../../projects/projects-file.ts'

/** The save that last changed a file, up to a given one; nothing when it can't be told. */
export async function lastChangeOf(root: string, path: string, save: string): Promise<string | undefined> {
  const args = ['--json', 'file', 'history', join(resolve(root), path), '1', '--revision', save]
  let run = await kelm(root, args, { offline: true, timeoutMs: 30_000 })
  if (!run.ok && isPublished(root)) run = await kelm(root, args, { timeoutMs: 30_000 })
  const revision = kelmRows(run.out, 'fileHistory').find(row => typeof row.revision === 'string')?.revision
  return revision === undefined ? undefined : String(revision)
}
