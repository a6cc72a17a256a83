import { close, openSync, renameSync, rmSync, writeFile as write } from 'node:fs'
import { join, parse, resolve } from 'node:path'
import { promisify } from 'node:util'
import { lstatAt, makeFolders } from '../base/files-and-folders.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { Person } from '../channels/person.ts'
import { whenAllowed, writeChecked } from '../guards/write-guard.ts'
import { guardDeps } from './ask-before-changing.ts'

type Done = Promise<{ ok: true } | Refused>
const DONE = { ok: true } as const

// Each acts on the path that the guard has judged: to the system, `..` behind a link leads elsewhere.

export async function writeFile(person: Person, path: string, text: string | undefined, was?: string): Promise<void> {
  if (text === undefined) throw new Error("not saved: the editor's text did not arrive")
  const saved = await writeChecked(path, text, guardDeps(person), was)
  if (!saved.ok) throw new Error(saved.error)
}

export function makeDir(person: Person, path: string): Done {
  return whenAllowed([{ op: 'mkdir', path }], guardDeps(person), () => {
    makeFolders(resolve(path))
    return DONE
  })
}

export async function movePath(person: Person, from: string, to: string): Done {
  if (from === '' || to === '') return refused('nothing to move')
  if (from === to) return DONE
  const steps = [
    { op: 'move-from', path: from },
    { op: 'move-to', path: to },
  ] as const
  return whenAllowed([...steps], guardDeps(person), () => {
    if (lstatAt(resolve(to))) return refused('Something with that name is already there.')
    renameSync(resolve(from), resolve(to))
    return DONE
  })
}

export function trashPath(person: Person, path: string, trash: (path: string) => Promise<void>): Done {
  return whenAllowed([{ op: 'trash', path }], guardDeps(person), async () => {
    await trash(resolve(path))
    return DONE
  })
}

/** Writes a file under a name, or the first free one made of it: "name (1).md". Answers its path. */
export async function writeNewFile(
  folder: string,
  name: string,
  content: string | Uint8Array,
  opened: (path: string) => number | Promise<number> = newFile,
): Promise<string> {
  const { name: stem, ext } = parse(name)
  for (let n = 0; ; n++) {
    const path = join(folder, n === 0 ? name : `${stem} (${n})${ext}`)
    try {
      await writeWhole(path, await opened(path), content)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

export const newFile = (path: string): number => openSync(path, 'wx')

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
