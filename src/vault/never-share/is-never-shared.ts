import { realpathSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { entriesOf, entriesRead } from '../../base/files-and-folders.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { isInFolder } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { IGNORE_PRESETS, SECRET_AND_VCS } from '../rules/never-share-presets.ts'
import { ignoreTest, locksFor, type PathTest, projectPath } from '../rules/never-share-rules.ts'
import { KELM_OWN, QUARN_DIR } from '../rules/own-folders.ts'
import { neverShareLines } from './never-share-list.ts'
import { holdsSecretsAt } from './nothing-preset.ts'
import { beginsAsKeyAt, CONTENT_KEY_NAME, exactLine, heldKeysOf, keyHeadAt } from './private-keys.ts'
import { rulesBesideList } from './rules-beside-list.ts'
import { unsharedLocks } from './still-unshared.ts'

/**
 * Whether a path of a project is kept out of every save: by its name or, for key files, by its content. The project's
 * rules are read once, when the test is made.
 */
export function neverSharedTest(root: string): PathTest {
  const byName = neverSharedByName(root)
  if (holdsSecretsAt(root)) return byName
  const held = new Set(heldKeysOf(root))
  const mayBeKey = (path: string) => CONTENT_KEY_NAME.test(path) || held.has(path)
  return (path, isFolder) => byName(path, isFolder) || (!isFolder && mayBeKey(path) && keyHeadAt(root, path) !== 'not')
}

/** The same also of private keys of any name that no save has come upon yet: each file asked about is opened. */
export function neverSharedNorKey(root: string): PathTest {
  const isNeverShared = neverSharedTest(root)
  if (holdsSecretsAt(root)) return isNeverShared
  return (path, isFolder) => isNeverShared(path, isFolder) || (!isFolder && beginsAsKeyAt(root, path) === 'key')
}

/** The same by name only; no file of the project is opened. */
export function neverSharedByName(root: string, rules: readonly string[] = neverShareLines(root) ?? []): PathTest {
  const test = ignoreTest(rules, { locked: [...KELM_OWN, ...locksByName(root, rules, holdsSecretsAt(root))] })
  return (path, isFolder) => test(projectPath(path), isFolder)
}

const LEVELS = 3

/** What is kept out of every save at a path of a project or in the folders just below it; a folder is named whole. */
export function ignoredIn(root: string, path = ''): string[] {
  const isIgnored = neverSharedTest(root)
  const below = (folder: string, levels: number): string[] =>
    entriesOf(join(root, folder)).flatMap(entry => {
      const place = folder === '' ? entry.name : `${folder}/${entry.name}`
      if (place === QUARN_DIR) return []
      if (isIgnored(place, entry.isDirectory())) return [place]
      return entry.isDirectory() && levels > 1 ? below(place, levels - 1) : []
    })
  if (path !== '' && isIgnored(path, entriesRead(join(root, path)) !== undefined)) return [path]
  return below(path, LEVELS)
}

/** The lines that keep out what no "!" of the project's rules brings back. */
export function locksByName(root: string, rules: readonly string[], nothingMarked: boolean): string[] {
  return [...locksFor(rules, nothingMarked), ...ownDataLocks(root), ...unsharedLocks(root), ...rulesBesideList(root)]
}

/** Where this program keeps the sign-in, below a folder that holds it, as in a home folder. */
export function ownDataInside(folder: string): string[] {
  const roots = [resolve(folder), real(folder)]
  const inside = new Set<string>()
  for (const place of [vaultHost().userDataDir(), getBaseDataDir()])
    for (const root of roots)
      for (const data of [resolve(place), real(place)])
        if (isInFolder(data, root)) inside.add(relative(root, data).split(sep).join('/'))
  return [...inside]
}

/** The lock lines that keep it out of every save. */
function ownDataLocks(root: string): string[] {
  return ownDataInside(root).flatMap(path => (path === '' ? [] : [`${exactLine(path)}/`]))
}

function real(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return resolve(path)
  }
}

/** What the programs of each preset leave behind; the secrets that each begins with are no such thing. */
const LEFT_BEHIND = IGNORE_PRESETS.map(({ patterns }) =>
  patterns.filter(rule => !SECRET_AND_VCS.includes(rule)).map(withoutSlashes),
)

/** Lines that a person also types for work of their own: only beside the rest of their preset they are a program's. */
const MAYBE_OWN = new Set(['*.bak', 'backup', '*-backups', 'OldVersions', 'Recordings'])

/**
 * Whether a path of a project is kept out of saves as something that programs make again, such as build output. What a
 * person listed themself exists nowhere else.
 */
export function madeAgainTest(root: string): PathTest {
  const lines = neverShareLines(root) ?? []
  const listed = new Set(lines.map(withoutSlashes))
  const madeAgain = new Set(
    LEFT_BEHIND.flatMap(rules =>
      rules.every(rule => listed.has(rule)) ? rules : rules.filter(rule => !MAYBE_OWN.has(rule)),
    ),
  )
  return ignoreTest([...KELM_OWN, ...lines.filter(rule => madeAgain.has(withoutSlashes(rule)))])
}

function withoutSlashes(rule: string): string {
  return rule.replace(/^\/|\/$/g, '')
}
