import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileSystemIgnoresCase } from '../../src/vault/engine/folds-case.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import { type Changed, changedFiles } from '../answers/changed-files.ts'
import { alikeForm, hasOneForm } from './spelled-on-disk.ts'

/** A path that is not on disk as a save spells it, the copy's own unless one is named. */
export async function spelledAsSaved(root: string, path: string, save?: string): Promise<string> {
  if (existsSync(join(root, path)) || hasOneForm(path, fileSystemIgnoresCase(root))) return path
  const from = save ?? (await vaultPosition(root))?.revision
  const changed = from ? await changedFiles(root, from, await projectStatus(root)) : undefined
  return changed?.ok ? spelledAmong(root, path, changed.files) : path
}

/** The same by what differs between the save and the disk: what is gone from there is among it. */
export function spelledAmong(root: string, path: string, changed: Changed[]): string {
  if (existsSync(join(root, path))) return path
  const foldsCase = fileSystemIgnoresCase(root)
  const depth = path.split('/').length
  const names = changed.flatMap(file => [file.path, file.from ?? file.path])
  const places = names.map(name => name.split('/').slice(0, depth).join('/'))
  const alike = places.filter(place => alikeForm(place, foldsCase) === alikeForm(path, foldsCase))
  return alike.includes(path) ? path : (alike[0] ?? path)
}
