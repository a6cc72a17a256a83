import { chmodSync, existsSync, lstatSync, statSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { shellWord } from '../../base/shell-word.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'

/** Keeps a copy's history from Git and from other users of this computer. */
export function guardHistory(root: string): void {
  try {
    hideFromGit(root)
    if (process.platform !== 'win32') closeToOthers(root)
  } catch {
    // It is somebody else's, or lies on a drive without such rights.
  }
}

/** In a folder that Git keeps, too, `git checkout` and `git stash` would put an older history in place of this one. */
function hideFromGit(root: string): void {
  const file = join(root, QUARN_DIR, '.gitignore')
  if (existsSync(file)) return
  replaceFile(file, '*\n', { flush: false })
  if (isInGit(resolve(root)))
    console.warn(
      `[vault] ${root}: Git keeps the project's history, too, and may put an older one in its place. This ends that: git -C ${shellWord(root)} rm -r --cached ${QUARN_DIR}`,
    )
}

/** Whether Git was given the project's history before that was hidden from it: it goes on with what it has. */
function isInGit(root: string): boolean {
  let top = root
  while (!existsSync(join(top, '.git')) && dirname(top) !== top) top = dirname(top)
  const path = [...relative(top, root).split(sep).filter(Boolean), QUARN_DIR, ''].join('/')
  try {
    return readRegularFile(join(top, '.git', 'index')).includes(path)
  } catch {
    return false
  }
}

/** It also holds files that nobody else may read in the folder itself. Who may write there works on the project, too. */
function closeToOthers(root: string): void {
  const folder = join(root, QUARN_DIR)
  const found = lstatSync(folder)
  if (!found.isDirectory() || (found.mode & 0o007) === 0 || (statSync(root).mode & 0o002) !== 0) return
  chmodSync(folder, found.mode & 0o7770)
}
