import { vaultPosition } from '../src/vault/history/position.ts'
import type { ProjectStatus } from '../src/vault/history/project-status.ts'
import { versionDiff } from '../src/vault/read-verbs.ts'

/** A file that differs; `from` is where it lay before it was moved, `isSame` marks one that was only moved. */
export type Changed = { path: string; change: 'A' | 'M' | 'D' | 'R'; from?: string; isSame?: true }

/** What differs between a save and another, or the files as they are now. */
export async function changedFiles(
  root: string,
  from: string,
  to: string | ProjectStatus,
): Promise<{ ok: true; files: Changed[] } | { ok: false; error: string }> {
  const end = typeof to === 'string' ? to : ((await vaultPosition(root))?.revision ?? from)
  const between = from === end ? { ok: true as const, files: [] } : await versionDiff(root, from, end)
  if (!between.ok) return between
  const files = new Map<string, Changed>()
  for (const { path, change, fromPath, isSame } of between.files)
    files.set(path, { ...changed(path, change, fromPath), ...(isSame && { isSame }) })
  if (typeof to !== 'string') {
    if (!to.ok) return to
    for (const { rel, change, from, isSame } of to.files)
      changeAgain(files, { ...changed(rel, from ? 'R' : change, from), ...(isSame && { isSame }) })
  }
  return { ok: true, files: [...files.values()] }
}

function changed(path: string, change: Changed['change'], from?: string): Changed {
  return from ? { path, change, from } : { path, change }
}

/** Adds to what saves did to a file what was done to it since. */
function changeAgain(files: Map<string, Changed>, again: Changed): void {
  const { path, change, from } = again
  const before = files.get(from ?? path)
  files.delete(from ?? path)
  if (change === 'D') {
    if (before?.change !== 'A') files.set(before?.from ?? path, changed(before?.from ?? path, 'D'))
  } else if (before?.change === 'A') files.set(path, changed(path, 'A'))
  else if (before?.change === 'D') files.set(path, changed(path, 'M'))
  else if (before) files.set(path, changed(path, before.from ? 'R' : change, before.from ?? from))
  else files.set(path, again)
}
