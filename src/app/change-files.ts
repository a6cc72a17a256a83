import { rename } from 'node:fs/promises'
import { resolve } from 'node:path'
import { makeFolders } from '../base/make-folders.ts'
import { type Refused, refused } from '../base/refused.ts'
import { lstatAt } from '../base/stat-at.ts'
import type { Person } from '../channels/person.ts'
import { writeChecked } from '../guards/write-checked.ts'
import { guardDeps, guardedOps } from './guarded-ops.ts'

type Done = Promise<{ ok: true } | Refused>

// Each acts on the path that the guard has judged: to the system, `..` behind a link leads elsewhere.

export async function writeFile(person: Person, path: string, text: string | undefined): Promise<void> {
  if (text === undefined) throw new Error("not saved: the editor's text did not arrive")
  const saved = await writeChecked(path, text, guardDeps(person))
  if (!saved.ok) throw new Error(saved.error)
}

export async function makeDir(person: Person, path: string): Done {
  const allowed = await guardedOps(person, [{ op: 'mkdir', path }])
  if (allowed.ok) makeFolders(resolve(path))
  return allowed
}

export async function movePath(person: Person, from: string, to: string): Done {
  if (from === '' || to === '') return refused('nothing to move')
  if (from === to) return { ok: true }
  const allowed = await guardedOps(person, [
    { op: 'move-from', path: from },
    { op: 'move-to', path: to },
  ])
  if (!allowed.ok) return allowed
  if (lstatAt(resolve(to))) return refused('Something with that name is already there.')
  await rename(resolve(from), resolve(to))
  return allowed
}

export async function trashPath(person: Person, path: string, trash: (path: string) => Promise<void>): Done {
  const allowed = await guardedOps(person, [{ op: 'trash', path }])
  if (allowed.ok) await trash(resolve(path))
  return allowed
}
