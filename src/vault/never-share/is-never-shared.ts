import { CONTENT_KEY_NAME, ignoreTest, locksFor, type PathTest, projectPath } from '../rules/never-share-rules.ts'
import { KELM_OWN } from '../rules/own-folders.ts'
import { holdsSecretsAt } from './holds-secrets.ts'
import { keyHeadAt } from './key-head.ts'
import { neverShareLines } from './never-share-list.ts'
import { openedLocks } from './opened-by-others.ts'
import { ownDataLocks } from './own-data.ts'

/**
 * Whether a path of a project is kept out of every save: by its name or, for key files, by its content. The project's
 * rules are read once, when the test is made.
 */
export function neverSharedTest(root: string): PathTest {
  const byName = neverSharedByName(root)
  if (holdsSecretsAt(root)) return byName
  return (path, isFolder) =>
    byName(path, isFolder) || (!isFolder && CONTENT_KEY_NAME.test(path) && keyHeadAt(root, path) !== 'not')
}

/** The same by name only; no file of the project is opened. */
export function neverSharedByName(root: string): PathTest {
  const rules = neverShareLines(root) ?? []
  const locked = [...KELM_OWN, ...locksFor(rules, holdsSecretsAt(root)), ...ownDataLocks(root), ...openedLocks(root)]
  const test = ignoreTest(rules, { locked })
  return (path, isFolder) => test(projectPath(path), isFolder)
}
