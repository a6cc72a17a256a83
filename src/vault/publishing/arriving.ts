import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { setCloneAside } from '../downloads/partial-downloads.ts'
import { hasDot, vaultDir } from '../engine/vault-paths.ts'
import { dirBytes } from '../history/dir-bytes.ts'
import { walkFiles } from '../never-share/local-walk.ts'

const ALIVE_MS = 10_000
/** The engine may write on for a moment after the process that started it was killed. */
const LAST_WRITES_MS = 60_000

/** The file that stands for a folder to which a copy is on its way: its lock holds the folder, its text tells of a clone. */
export function arrivingAt(folder: string): string {
  const arriving = join(vaultDir(), 'arriving')
  mkdirSync(arriving, { recursive: true })
  return join(arriving, createHash('sha256').update(pathKey(folder)).digest('hex').slice(0, 16))
}

/** Notes where a clone goes when it is cut short, in case this process is killed; answers what ends the note. */
export function noteClone(folder: string, aside: string, repository: string): () => void {
  const note = arrivingAt(folder)
  const write = () => {
    try {
      writeFileSync(note, JSON.stringify({ aside, repository }))
    } catch {}
  }
  write()
  const alive = setInterval(write, ALIVE_MS).unref()
  return () => {
    clearInterval(alive)
    rmSync(note, { force: true })
  }
}

/**
 * Sets aside what a clone has left in a folder when its process was killed, for the next one to carry on from. False
 * when the folder holds anything else, or when somebody has worked in it since. To be called while the folder is held.
 */
export function leftoverSetAside(folder: string): boolean {
  const note = arrivingAt(folder)
  if (!existsSync(note)) return false
  try {
    const { aside, repository } = fieldsOf(readFileSync(note, 'utf8'))
    const until = statSync(note).mtimeMs + LAST_WRITES_MS
    if (!hasDot(folder)) rmdirSync(folder)
    else if (walkFiles(folder, '', () => false).some(path => statSync(join(folder, path)).mtimeMs > until)) return false
    else setCloneAside(folder, String(aside), String(repository), dirBytes(folder))
    rmSync(note, { force: true })
    return true
  } catch {
    return false
  }
}
