import { isAbsolute, join, relative, resolve } from 'node:path'
import { lstatAt } from '../../../base/files-and-folders.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { slashed } from '../../history/file-in-copy.ts'
import { projectStatusQuiet, unsavedPlaces } from '../../history/project-status.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { QUARN_DIR } from '../../rules/own-folders.ts'
import { heldOutAmong, heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { namedChanges } from '../saves/commit/named-changes.ts'

/** The files that a person's names mean for a save on another branch: files of the copy, changed or not, and changes. */
export async function pushToFiles(folder: string, names: readonly string[]): Promise<FilesToPush> {
  const root = resolve(folder)
  const files = new Set<string>()
  const changes: string[] = []
  for (const given of names) {
    if (given.trim() === '') continue
    const name = plainName(root, given) || '.'
    if (name.split('/').some(part => part === '..' || part.toLowerCase() === QUARN_DIR))
      return refused(`${given} is not a file of the project`, 'bad_path')
    if (lstatAt(join(root, name))?.isFile()) files.add(name)
    else changes.push(name)
  }
  if (changes.length === 0) return withoutSecrets(root, [...files])
  const changed = await namedChanges(root, changes)
  if (!changed.ok) return refused(changed.error || "this copy's changes could not be read")
  const unknown = changed.unknown.join(', ')
  if (unknown !== '')
    return refused(`nothing changed in ${unknown}, or not in this copy: nothing was sent`, 'not_changed')
  for (const path of changed.byRoot.get(root) ?? []) files.add(path)
  return withoutSecrets(root, [...files])
}

type FilesToPush = { ok: true; files: string[] } | Refused

function plainName(root: string, given: string): string {
  const parts = slashed(root, isAbsolute(given) ? relative(root, given) : given).split('/')
  return parts.filter(part => part !== '' && part !== '.').join('/')
}

async function withoutSecrets(root: string, files: string[]): Promise<FilesToPush> {
  const isNeverShared = neverSharedTest(root)
  const secret = files.filter(path => isNeverShared(path, false))
  if (secret.length > 0) return refusedSecrets(secret)
  const [held] = await heldOutAmong(root, files)
  if (held) return refused(`nothing was sent: no save takes ${held.path} (${held.why}): ${held.how}`)
  return { ok: true, files }
}

export function refusedSecrets(secret: string[]): Refused {
  const kept = `${secret.join(', ')} (the never-share rules, or a private key)`
  return refused(`never shared, so nothing was sent: ${kept}`, 'never_shared')
}

/** Every changed file of the copy that a save would take. */
export async function everyChange(root: string): Promise<FilesToPush> {
  const status = await projectStatusQuiet(root)
  if (!status.ok) return refused(status.error || "this copy's changes could not be read")
  const isNeverShared = neverSharedTest(root)
  const isHeld = new Set(await heldOutOfSaves(root))
  const changed = unsavedPlaces(status.files)
  const files = [...new Set(changed)].filter(path => !isHeld.has(path) && !isNeverShared(path, false))
  if (files.length > 0) return { ok: true, files }
  return refused('nothing to save: no file of this copy has changed (name some with --only)', 'nothing')
}
