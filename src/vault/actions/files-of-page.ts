import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { textsIn } from '../../base/json-of.ts'
import { realOf } from '../../base/real-of.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'

/** With so many, nobody can tell any more what a script in the page hid among them: each file counts as the page's. */
const KEPT_MOST = 2000

/** Notes a file or folder that the page wrote. What an action starts may change with it, and is shown before it is sent. */
export function notePageWrote(path: string): void {
  const kept = noted()
  const key = pathKey(realOf(path))
  if (kept.length < KEPT_MOST && !kept.includes(key)) writeJsonAtomic(file(), [...kept, key])
}

/** Tells of a path whether the page wrote it, or the folder that it lies in. */
export function writtenByPage(): (path: string) => boolean {
  const kept = noted()
  return path => kept.length >= KEPT_MOST || kept.some(one => isInFolder(realOf(path), one))
}

/** The person has seen them: from now on only what the page writes anew counts. */
export function notOfPage(paths: readonly string[]): void {
  const seen = new Set(paths.map(path => pathKey(realOf(path))))
  const kept = noted()
  const left = kept.filter(key => !seen.has(key))
  if (left.length < kept.length) writeJsonAtomic(file(), left)
}

const noted = () => textsIn(readJsonOr<unknown>(file(), []))
const file = () => join(vaultHost().userDataDir(), 'files-of-page.json')
