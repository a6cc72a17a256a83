import { lastRuleTest } from './rule-list.ts'

/** The copy's own folder of the engine and the command-line tool. */
export const QUARN_DIR = '.quarn'
/** The engine's second own folder. */
export const KELM_DIR = '.kelm'
/** Always kept out where the system tests paths itself. */
export const KELM_OWN: readonly string[] = [`${QUARN_DIR}/`, `${KELM_DIR}/`]

const VCS_LOCKS: readonly string[] = ['.git/', '.svn/', '.hg/']

const ENV_LOCKS: readonly string[] = [
  '.env',
  '.env.local',
  '.env.*.local',
  '.env.production',
  '.env.development',
  '.env.staging',
  '.envrc',
]

const KEY_LOCKS: readonly string[] = [
  '.dev.vars',
  '*.dev.vars',
  '*.p12',
  '*.pfx',
  '*.p8',
  'AuthKey_*',
  '*.keystore',
  '*.jks',
  '*.ppk',
  'id_rsa',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
]

const ANY_ENV = '.env*'

export const SECRET_AND_VCS: readonly string[] = [
  ...KELM_OWN,
  ...VCS_LOCKS,
  ...ENV_LOCKS,
  ANY_ENV,
  '!.env.example',
  '!.env.sample',
  '!.env.template',
  ...KEY_LOCKS,
]

const JUNK: readonly string[] = ['node_modules/', '.DS_Store', 'Thumbs.db', 'desktop.ini', '~$*', '*.tmp']

/** What every preset begins with. */
export const IGNORE_ESSENTIALS: readonly string[] = [...SECRET_AND_VCS, ...JUNK]

/** The line by which a project says that it shares keys and environment files too. */
export const NOTHING_MARKER = '#quarn-preset: none'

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
