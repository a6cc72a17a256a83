import { constants, copyFileSync, existsSync, lstatSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { forgetPartial } from '../../downloads/partial-downloads.ts'
import { sameBytes } from '../record/file-sha256.ts'
import { newRun, rememberSetAside, type SetAsideRun } from '../view/set-aside.ts'

export type CopiedAside = {
  /** After the operation: keeps the copies of what was written over, and drops the others. */
  end(): SetAsideRun | undefined
}

/** Copies unsaved files before an operation that may write over them. Throws when one can't be copied. */
export function copyAside(root: string, paths: readonly string[]): CopiedAside {
  const files = paths.filter(
    path => existsSync(join(root, path)) && lstatSync(join(root, path), { throwIfNoEntry: false })?.isFile(),
  )
  if (files.length === 0) return { end: () => undefined }
  const { folder } = newRun(root)
  const placeOf = (path: string) => join(folder, path)
  const runOf = (kept: string[]): SetAsideRun => {
    return { folder, files: kept, bytes: kept.reduce((sum, path) => sum + statSync(placeOf(path)).size, 0) }
  }
  try {
    for (const path of files) {
      mkdirSync(dirname(placeOf(path)), { recursive: true })
      copyFileSync(join(root, path), placeOf(path), constants.COPYFILE_FICLONE)
    }
  } catch (error) {
    rmSync(folder, { recursive: true, force: true })
    throw error
  }
  // On record from now on: a process that dies here leaves copies that the person can find.
  rememberSetAside(root, runOf(files))
  return {
    end() {
      const kept = files.filter(path => !sameBytes(join(root, path), placeOf(path)))
      const run = runOf(kept)
      if (kept.length === files.length) return run
      if (kept.length > 0) {
        for (const path of files) if (!kept.includes(path)) rmSync(placeOf(path), { force: true })
        rememberSetAside(root, run)
        return run
      }
      rmSync(folder, { recursive: true, force: true })
      forgetPartial(folder)
      return undefined
    },
  }
}
