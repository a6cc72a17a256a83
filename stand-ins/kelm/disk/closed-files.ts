import { fact, setFact } from '../../store/database.ts'
import type { Copy } from '../copy.ts'

/** Files that fewer people may read than any other new file, with who may read and write them. No save tells that. */
export type ClosedFiles = Map<string, number>

const FACT = 'closed-files'

export function closedFiles(copy: Copy): ClosedFiles {
  return new Map(JSON.parse(fact(copy.store, FACT) ?? '[]') as [string, number][])
}

export function keepClosedFiles(copy: Copy, files: ClosedFiles): void {
  const kept = JSON.stringify([...files])
  if (kept !== (fact(copy.store, FACT) ?? '[]')) setFact(copy.store, FACT, kept)
}

/** Notes who may read a file that was just looked at. One that is deleted stays noted: it may come back from a save. */
export function noteAccess(files: ClosedFiles, path: string, mode: number): void {
  if (process.platform !== 'win32' && (usual() & ~mode & 0o044) !== 0) files.set(path, mode & 0o666)
  else files.delete(path)
}

/** With what rights a file comes into the folder where none was. */
export function accessOf(files: ClosedFiles, path: string, executable = false): number {
  const access = files.get(path) ?? 0o666
  return access | (executable ? (access & 0o444) >> 2 : 0)
}

let usualAccess: number | undefined

function usual(): number {
  usualAccess ??= 0o666 & ~process.umask()
  return usualAccess
}
