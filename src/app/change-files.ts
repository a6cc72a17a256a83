import { close, openSync, renameSync, rmSync, writeFile as write } from 'node:fs'
import { join, parse, resolve } from 'node:path'
import { promisify } from 'node:util'
import { lstatAt, makeFolders } from '../base/files-and-folders.ts'
import { type Refused, refused } from '../base/refused.ts'
import { type GuardStep, replaceText, whenAgreed } from '../guards/write-guard.ts'
import { type GuardedDeed, guardDeps, guardedDeed, type ThrowingDeed, throwingDeed } from './ask-before-changing.ts'

const DONE = { ok: true } as const

// Each acts on the path that the guard has judged: to the system, `..` behind a link leads elsewhere.

export function writeFile(path: string, text: string | undefined, was?: string): ThrowingDeed<void> {
  if (text === undefined) throw new Error("not saved: the editor's text did not arrive")
  return throwingDeed([{ op: 'write', path }], async () => {
    const saved = await replaceText(path, text, guardDeps(), was)
    if (!saved.ok) throw new Error(saved.error)
  })
}

/** No folder is made where the person would have to be asked. */
export function makeDir(path: string): Promise<typeof DONE | Refused> {
  return whenAgreed([{ op: 'mkdir', path }], [], guardDeps(), () => {
    makeFolders(resolve(path))
    return DONE
  })
}

type Moved = { ok: true } | Refused

export function movePath(from: string, to: string): GuardedDeed<Moved> {
  if (from === '' || to === '') return guardedDeed<Moved>([], () => refused('nothing to move'))
  if (from === to) return guardedDeed<Moved>([], () => DONE)
  const steps: GuardStep[] = [
    { op: 'move-from', path: from },
    { op: 'move-to', path: to },
  ]
  return guardedDeed<Moved>(steps, () => {
    if (lstatAt(resolve(to))) return refused('Something with that name is already there.')
    renameSync(resolve(from), resolve(to))
    return DONE
  })
}

export function trashPath(path: string, trash: (path: string) => Promise<void>): GuardedDeed<Promise<typeof DONE>> {
  return guardedDeed([{ op: 'trash', path }], () => trash(resolve(path)).then(() => DONE))
}

/** Writes a file under a name, or the first free one made of it. Answers its path. */
export async function writeNewFile(folder: string, name: string, content: string | Uint8Array): Promise<string> {
  // Whoever asked may write here now: no other turn comes between this and the file.
  const path = freePath(folder, name)
  await writeWhole(path, openSync(path, 'wx'), content)
  return path
}

/** "name.md", or "name (1).md" where that is taken. */
export function freePath(folder: string, name: string): string {
  const { name: stem, ext } = parse(name)
  let path = join(folder, name)
  for (let n = 1; lstatAt(path); n++) path = join(folder, `${stem} (${n})${ext}`)
  return path
}

/** On a full disk, half a file would be left. */
async function writeWhole(path: string, file: number, content: string | Uint8Array): Promise<void> {
  try {
    await promisify(write)(file, content)
  } catch (error) {
    rmSync(path, { force: true })
    throw error
  } finally {
    await promisify(close)(file)
  }
}
