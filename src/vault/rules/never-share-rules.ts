import { IGNORE_ESSENTIALS } from './never-share-presets.ts'
import { lastRuleTest } from './rule-list.ts'
import { ANY_ENV, ENV_LOCKS, KEY_LOCKS, NOTHING_MARKER, SECRET_AND_VCS, VCS_LOCKS } from './secret-files.ts'

/** Names of files that may hold a private key; their first bytes tell. */
export const CONTENT_KEY_NAME = /\.(key|pem)$/i
export const KEY_HEAD_BYTES = 4096

/** Whether a project path, of a folder or a file, is never shared. */
export type PathTest = (path: string, isFolder: boolean) => boolean

/** The rule lines of a never-share list's text, without comments and empty lines. */
export function rulesOfText(text: string): string[] {
  return text
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(line => line !== '' && !line.startsWith('#'))
}

/**
 * A test of project paths. The last rule that matches decides, so a "!" rule may bring a path back, but never one
 * that the `locked` rules, judged by themselves, keep out.
 */
export function ignoreTest(rules: readonly string[], options: { locked?: readonly string[] } = {}): PathTest {
  const ruledOut = lastRuleTest(rules)
  if (!options.locked) return ruledOut
  const lockedOut = lastRuleTest(options.locked)
  return (path, isFolder) => ruledOut(path, isFolder) || lockedOut(path, isFolder)
}

/** The essentials among a project's own lines that no "!" line may undo. */
export function lockedRulesOf(lines: readonly string[]): string[] {
  return distinct(lines.map(line => line.trim()).filter(line => LOCKABLE.has(line)))
}

const LOCKABLE = new Set(IGNORE_ESSENTIALS.filter(rule => !rule.startsWith('!') && rule !== ANY_ENV))

/** Every rule that is locked in a project with these lines. */
export function locksFor(lines: readonly string[], nothingMarked = false): string[] {
  const secrets = nothingMarked ? [] : [...KEY_LOCKS, ...ENV_LOCKS]
  return distinct([...VCS_LOCKS, ...secrets, ...lockedRulesOf(lines)])
}

function distinct(lines: readonly string[]): string[] {
  return [...new Set(lines)]
}

export function isNothingMarked(lines: readonly string[]): boolean {
  return lines.some(line => line.replace(/^\uFEFF/, '').trim() === NOTHING_MARKER)
}

/** A path as the rules read it: "/" between its parts, from the project's root. */
export function projectPath(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\.\//, '').replace(/^\/+/, '')
}

/** The test of a never-share list's text, with the essentials locked. */
export function dropNeverShared(rulesText = ''): PathTest {
  const test = ignoreTest(rulesOfText(rulesText), { locked: IGNORE_ESSENTIALS })
  return (path, isFolder) => test(projectPath(path), isFolder)
}

const essentialTest = lastRuleTest(IGNORE_ESSENTIALS)
const secretTest = lastRuleTest(SECRET_AND_VCS)

export function isEssentialPath(path: string): boolean {
  return essentialTest(projectPath(path), false)
}

export function isSecretPath(path: string): boolean {
  return secretTest(projectPath(path), false)
}
