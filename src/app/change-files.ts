import { renameSync } from 'node:fs'
import { resolve } from 'node:path'
import { makeFolders } from '../base/make-folders.ts'
import { type Refused, refused } from '../base/refused.ts'
import { lstatAt } from '../base/stat-at.ts'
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
