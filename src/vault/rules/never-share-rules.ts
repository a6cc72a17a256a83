export const QUARN_DIR = '.quarn'
export const KELM_DIR = '.kelm'
export const SECRET_AND_VCS: readonly string[] = []
export const JUNK: readonly string[] = []
export const IGNORE_ESSENTIALS: readonly string[] = []
export const KELM_OWN: readonly string[] = ['.quarn/', '.kelm/']
export const VCS_LOCKS: readonly string[] = []
export const KEY_LOCKS: readonly string[] = []
export const ENV_LOCKS: readonly string[] = []
export const NOTHING_MARKER = '#quarn-preset: none'
export const CONTENT_KEY_NAME = /\.(key|pem)$/i
export const KEY_HEAD_BYTES = 4096

/** Whether a project path, a folder or a file, is kept out. */
export type PathTest = (path: string, isFolder: boolean) => boolean

export function rulesOfText(_text: string): string[] {
  throw new Error('not built')
}
export function ignoreTest(_rules: readonly string[], _options?: { locked?: readonly string[] }): PathTest {
  throw new Error('not built')
}
export function lockedRulesOf(_lines: readonly string[]): string[] {
  throw new Error('not built')
}
export function locksFor(_lines: readonly string[], _nothingMarked = false): string[] {
  throw new Error('not built')
}
export function isNothingMarked(_lines: readonly string[]): boolean {
  throw new Error('not built')
}
export function projectPath(_path: string): string {
  throw new Error('not built')
}
export function dropNeverShared(_rulesText?: string): PathTest {
  throw new Error('not built')
}
export function isEssentialPath(_path: string): boolean {
  throw new Error('not built')
}
export function isSecretPath(_path: string): boolean {
  throw new Error('not built')
}
