import { isAbsolute, join, relative, resolve } from 'node:path'
import { lstatAt } from '../../../base/files-and-folders.ts'
import type { Refused } from '../../../base/refused.ts'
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
      return { ok: false, code: 'bad_path', error: `${given} is not a file of the project` }
    if (lstatAt(join(root, name))?.isFile()) files.add(name)
    else changes.push(name)
  }
  if (changes.length === 0) return withoutSecrets(root, [...files])
  const changed = await namedChanges(root, changes)
  if (!changed.ok) return { ok: false, error: changed.error || "this copy's changes could not be read" }
  if (changed.unknown.length > 0) {
    const error = `nothing changed in ${changed.unknown.join(', ')}, or not in this copy: nothing was sent`
    return { ok: false, code: 'not_changed', error }
  }
  for (const path of changed.byRoot.get(root) ?? []) files.add(path)
  return withoutSecrets(root, [...files])
}

type FilesToPush = { ok: true; files: string[] } | { ok: false; error: string; code?: string }

function plainName(root: string, given: string): string {
  const parts = slashed(root, isAbsolute(given) ? relative(root, given) : given).split('/')
  return parts.filter(part => part !== '' && part !== '.').join('/')
}

async function withoutSecrets(root: string, files: string[]): Promise<FilesToPush> {
  const isNeverShared = neverSharedTest(root)
  const secret = files.filter(path => isNeverShared(path, false))
  if (secret.length > 0) return refusedSecrets(secret)
  const [held] = await heldOutAmong(root, files)
  if (held) return { ok: false, error: `nothing was sent: no save takes ${held.path} (${held.why}): ${held.how}` }
  return { ok: true, files }
}

export function refusedSecrets(secret: string[]): Refused {
  const error = `never shared, so nothing was sent: ${secret.join(', ')} (the never-share rules, or a private key)`
  return { ok: false, code: 'never_shared', error }
}

/** Every changed file of the copy that a save would take. */
export async function everyChange(root: string): Promise<FilesToPush> {
  const status = await projectStatusQuiet(root)
  if (!status.ok) return { ok: false, error: status.error || "this copy's changes could not be read" }
  const isNeverShared = neverSharedTest(root)
  const isHeld = new Set(await heldOutOfSaves(root))
  const changed = unsavedPlaces(status.files)
  const files = [...new Set(changed)].filter(path => !isHeld.has(path) && !isNeverShared(path, false))
  if (files.length > 0) return { ok: true, files }
  const error = 'nothing to save: no file of this copy has changed (name some with --only)'
  return { ok: false, code: 'nothing', error }
}
