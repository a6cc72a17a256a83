import { closeSync, existsSync, fstatSync, readSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { openToRead } from '../../base/files-and-folders.ts'
import { textsIn } from '../../base/json-of.ts'
import { notesIn, writeNote } from '../../base/process-notes.ts'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'

const PRIVATE_KEYS_FILE = 'private-keys'
const UNREAD_HELD_DIR = `${QUARN_DIR}/unread-held`

/** Names of files that may hold a private key, or a password beside settings; their first bytes tell. */
export const CONTENT_KEY_NAME = /\.(key|pem|npmrc)$/i
const SETTINGS_NAME = /\.npmrc$/i
/** What only names a variable of the environment is no password. */
const PASSWORD = /^[^#;\n]*_(authToken|auth|password)\s*=\s*["']?[^\s"'$]/m
const KEY_HEAD_BYTES = 4096

/** Nothing is there that could hold a key. */
const NO_FILE = new Set(['ENOENT', 'ENOTDIR', 'EISDIR'])

/** What a file is that is held out for what stands in it. */
export function secretWords(path: string): string {
  return SETTINGS_NAME.test(path) ? 'with a password in it' : 'a private key'
}

/** How far a file is read that holds certificates: its key may stand behind all of them. */
const PEM_MOST_BYTES = 1024 * 1024

/** Whether a file reads as a private key. One that can't be read may be one. */
export function keyHeadAt(root: string, path: string): 'key' | 'not' | 'unread' {
  let file: number | undefined
  try {
    file = openToRead(join(root, path))
    if (!fstatSync(file).isFile()) return 'not'
    const head = textFrom(file, KEY_HEAD_BYTES)
    if (SETTINGS_NAME.test(path) && PASSWORD.test(plainLetters(head))) return 'key'
    const isCutOff = fstatSync(file).size > KEY_HEAD_BYTES && plainLetters(head).includes('-----BEGIN')
    return isPrivateKeyHead(isCutOff ? textFrom(file, PEM_MOST_BYTES) : head) ? 'key' : 'not'
  } catch (error) {
    return NO_FILE.has((error as NodeJS.ErrnoException).code ?? '') ? 'not' : 'unread'
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** The beginning of a file, one character a byte. */
function textFrom(file: number, most: number): string {
  const bytes = Buffer.alloc(most)
  let length = 0
  for (let read = -1; read !== 0 && length < most; length += read)
    read = readSync(file, bytes, length, most - length, length)
  return bytes.toString('latin1', 0, length)
}

const FIRST_LINE = Buffer.alloc(128)
/** What may stand before it are the mark of an encoding, and empty lines. */
const ARMOUR = /^[\xef\xbb\xbf\xff\xfe\s]*-----BEGIN [A-Z0-9 ]*PRIVATE KEY/
const MAY_BEGIN = new Set(Buffer.from('-\xef\xff\xfe\r\n\t ', 'latin1'))

/** Whether a file begins as a private key does, whatever its name. Asked of every file that is new: most are told by a letter. */
export function beginsAsKeyAt(root: string, path: string): 'key' | 'not' | 'gone' {
  let file: number | undefined
  try {
    file = openToRead(`${root}/${path}`)
    const length = readSync(file, FIRST_LINE, 0, FIRST_LINE.length, 0)
    if (length === 0 || !MAY_BEGIN.has(FIRST_LINE[0]!)) return 'not'
    return ARMOUR.test(plainLetters(FIRST_LINE.toString('latin1', 0, length))) ? 'key' : 'not'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'gone' : 'not'
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** Every textual form of a private key says so in its opening line; a certificate doesn't. */
export function isPrivateKeyHead(head: string): boolean {
  const text = plainLetters(head)
  return text.includes('-----BEGIN') && text.includes('PRIVATE KEY')
}

/** PowerShell writes two bytes for each letter, of which one says nothing. */
function plainLetters(text: string): string {
  return text.replaceAll('\0', '')
}

/** The private keys that are held out of a project's saves. */
export function heldKeysOf(root: string): string[] {
  return heldKeysText(root).split('\n').flatMap(pathIn)
}

function pathIn(line: string): string[] {
  try {
    const path: unknown = JSON.parse(line)
    return typeof path === 'string' && path !== '' ? [path] : []
  } catch {
    return []
  }
}

const heldKeysText = (root: string) => readableText(heldKeysFile(root)) ?? ''

export function writeHeldKeys(root: string, paths: readonly string[]): void {
  const lines = [...new Set(paths)].sort().map(path => `${JSON.stringify(path)}\n`)
  if (lines.join('') === heldKeysText(root)) return
  if (lines.length > 0) replaceFile(heldKeysFile(root), lines.join(''))
  else rmSync(heldKeysFile(root), { force: true })
}

function heldKeysFile(root: string): string {
  return join(root, QUARN_DIR, PRIVATE_KEYS_FILE)
}

/**
 * The lock lines of held keys and of files held because they could not be read. A file that no longer reads as a key
 * leaves the list on the way.
 */
export function contentLocksOf(root: string, nothingMarked: boolean): string[] {
  if (nothingMarked) return []
  const listed = heldKeysOf(root)
  const keys = listed.filter(path => keyHeadAt(root, path) !== 'not')
  if (keys.length < listed.length) writeHeldKeys(root, keys)
  return [...new Set([...keys, ...unreadHeldOf(root)])].map(exactLine)
}

/** A rule that names one path from the project's root. What has a meaning in rules, or ends a line, becomes a "?". */
export function exactLine(path: string): string {
  return `/${path.replace(/[*?[\]\\!#\s]/g, '?')}`
}

/** Writes what a save holds out as it could not be read: it may be a private key. An empty list removes it. */
export function setUnreadHeld(root: string, holdId: string, paths: readonly string[]): void {
  writeNote(root, UNREAD_HELD_DIR, holdId, paths.length > 0 ? paths : undefined)
}

export function hasUnreadHeld(root: string, holdId: string): boolean {
  return existsSync(join(root, UNREAD_HELD_DIR, holdId))
}

/** What the saves of living processes hold out so. The lists of processes that are gone are removed. */
export function unreadHeldOf(root: string): string[] {
  return notesIn(root, UNREAD_HELD_DIR).flatMap(({ what, isLeft, end }) => {
    if (isLeft) end()
    return isLeft ? [] : textsIn(what).filter(Boolean)
  })
}
