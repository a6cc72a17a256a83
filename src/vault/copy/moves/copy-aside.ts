import { constants, copyFileSync, lstatSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../record/file-sha256.ts'
import { newRun, rememberSetAside, type SetAsideRun } from '../view/set-aside.ts'

export type CopiedAside = {
  /** After the operation: keeps the copies of what was written over, and drops the others. */
  end(): SetAsideRun | undefined
}

/** Copies unsaved files before an operation that may write over them. Throws when one can't be copied. */
export function copyAside(root: string, paths: readonly string[]): CopiedAside {
  const run = newRun(root)
  const files = paths.filter(path => lstatSync(join(root, path), { throwIfNoEntry: false })?.isFile())
  const placeOf = (path: string) => join(run.folder, path)
  try {
    for (const path of files) {
      mkdirSync(dirname(placeOf(path)), { recursive: true })
      copyFileSync(join(root, path), placeOf(path), constants.COPYFILE_FICLONE)
    }
  } catch (error) {
    rmSync(run.folder, { recursive: true, force: true })
    throw error
  }
  return {
    end() {
      for (const path of files) {
        if (sameBytes(join(root, path), placeOf(path))) rmSync(placeOf(path), { force: true })
        else {
          run.files.push(path)
          run.bytes += statSync(placeOf(path)).size
        }
      }
      if (run.files.length > 0) rememberSetAside(root, run)
      else rmSync(run.folder, { recursive: true, force: true })
      return run.files.length > 0 ? run : undefined
    },
  }
}
