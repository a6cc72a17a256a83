import { statfsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { foldersAbove } from '../src/base/files-and-folders.ts'
import { isHash } from '../src/base/ids.ts'
import { inCodes, plainText, visibleText } from '../src/base/plain-text.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { vaultHost } from '../src/install/vault-host.ts'
import { currentShareCredential } from '../src/vault/cloud/credential.ts'
import { signInKnown, signInRefused } from '../src/vault/cloud/vault-tokens.ts'
import { wordsAsked } from './command-list.ts'
import { usesLocalCloud } from './local-cloud.ts'
import { clearProgress } from './progress.ts'

/** The exit status of a command that was called wrongly; one that was refused or failed has 1. */
export const CALLED_WRONGLY = 2

export type Answer = { ok: boolean; error?: string }

/** What a person reads of an answer; empty lines are left out. */
export type Lines = string | undefined | (string | undefined)[]

type Done<A> = Exclude<A, { ok: false }>

/** How refusals say that the cloud is not there. */
const NO_ANSWER = /fetch failed|ECONNREFUSED|(cannot|could not) be reached/i

/** How refusals say that a project came from another cloud than the one on this machine. */
const OTHER_CLOUD = 'is not the cloud that this program uses now'

/** How refusals say that nobody is signed in, or that the cloud knows the sign-in no more. */
const SIGN_IN = /sign(ed)? (in|out)|not authenticated|HTTP 401/i
const SIGN_IN_AGAIN = /^(.*: )?sign in first|^signed out$|not authenticated/i

/** How many words a project's name has at most without looking like a sentence. */
const NAME_WORDS = 6

let asJson = false
let lastNote = ''

/** Answers are printed for scripts from now on. */
export function answerAsJson(on: boolean): void {
  asJson = on
}

/**
 * Prints how an operation ended: its own record for scripts, lines for people. A refusal goes to the error output in
 * the operation's own words, and the process fails.
 */
export function answer<A extends Answer>(given: A, lines: (done: Done<A>) => Lines): void {
  clearProgress()
  if (asJson) console.log(jsonText(withCommonNames(given)))
  else if (given.ok) say(lines(given as Done<A>))
  if (given.ok) return
  process.exitCode = 1
  // The engine marks its refusals so.
  aside((given.error ?? 'it did not work').replace(/^\[Error\] /, ''))
  aside(wayOn(given.error ?? ''))
}

/** What the vault's records call a save's number and id, each in its own way. */
const NUMBER = ['version', 'revisionNumber']
const ID = ['revision', 'sig']

/**
 * A record for scripts, in which every save has its `number` and its `signature`, beside the names that the vault's own
 * records give them.
 */
function withCommonNames(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withCommonNames)
  if (value === null || typeof value !== 'object') return value
  const record = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withCommonNames(member)]))
  const id = ID.map(name => record[name]).find(isHash)
  if (id !== undefined) record.signature ??= id
  const number = NUMBER.map(name => record[name]).find(member => typeof member === 'number')
  if (number !== undefined && isHash(record.signature)) record.number ??= number
  return record
}

/** The next step after a refusal that any command may meet; empty when there is none, or the refusal names it. */
function wayOn(error: string): string {
  const roots = /EACCES|EPERM/.test(error) && rootsInHome(error)
  if (roots)
    return `  ${roots} belongs to root, as after a command with sudo; to take it back:\n  sudo chown -R "$(id -un)" ${shellWord(roots)}`
  if (usesLocalCloud() && error.includes(OTHER_CLOUD))
    return '  a project that you were invited to needs the `export` lines of its invitation in each terminal\n  one of a cloud that is lost: `quarn disconnect <project>`, and `quarn push <project>` sends it to this one'
  if (usesLocalCloud() && NO_ANSWER.test(error)) return '  the cloud on this machine runs with: quarn start'
  if (/could not answer; try again|quarn auth login/.test(error)) return ''
  const signsIn = currentShareCredential() === '' ? SIGN_IN : SIGN_IN_AGAIN
  if (!signsIn.test(error)) return ''
  if (signInKnown()) return '  with an account that is on the project: yours is not'
  // The background service may have asked, and then only it knows whether the cloud knew the sign-in.
  const isOn = currentShareCredential() !== '' && !signInRefused()
  return isOn
    ? '  if `quarn auth status` says that you are, your account is not on the project'
    : '  sign in with: quarn auth login'
}

/** What belongs to the system's own user in the home of another one, on the way to a path that a refusal names. */
function rootsInHome(error: string): string | undefined {
  const home = `${homedir()}/`
  const at = error.indexOf(home)
  if (at < 0 || !process.getuid?.()) return undefined
  const path = error.slice(at).split(/'| cannot be /, 1)[0]!
  const isRoots = (place: string) => {
    try {
      return place.startsWith(home) && statSync(place).uid === 0
    } catch {
      return false
    }
  }
  return [...foldersAbove(path), path].find(isRoots)
}

/** Refuses what the tool itself cannot do. */
export function refuse(error: string): void {
  answer({ ok: false, error }, () => [])
}

/** Refuses words that no project and no moment would make right. */
export function refuseCall(error: string): void {
  refuse(error)
  process.exitCode = CALLED_WRONGLY
}

/** Adds what a person can do next, beside the answer. */
export function advise(lines: Lines): void {
  const text = textOf(lines)
  if (!text) return
  clearProgress()
  aside(text)
}

/** Not as the vault's own notes go, which may need to be made readable first. */
function aside(text: string): void {
  if (text !== '') noteOnce(plainText(text), note => process.stderr.write(`${note}\n`))
}

/** Prints beside the answer, but not what was printed there last: the vault notes what it then refuses for. */
export function noteOnce(text: string, print: (text: string) => void): void {
  const note = systemPlain(text)
  if (note !== lastNote) print(note)
  lastNote = note
}

const DENIED = /(?:EACCES|EPERM): [^,]*, \w+ ('[^']*')/g
const FULL = /(?:ENOSPC|EDQUOT): [^,]*(?:, \w+)?(?: '[^']*')?|no space left on this disk/g

/** A text in which the system's own refusals are in a person's words. */
export function systemPlain(text: string): string {
  const full = () => `the disk${isDataFull() ? ` that holds ${dataFolder()}` : ''} is full: make room there`
  return text.replace(FULL, full).replace(DENIED, 'the system does not let you use $1')
}

/** Whether the disk is meant that keeps what we know of the projects, which people don't think of. */
function isDataFull(): boolean {
  try {
    return statfsSync(dataFolder()).bavail === 0
  } catch {
    return false
  }
}

function dataFolder(): string {
  return vaultHost().userDataDir()
}

/** Prints what a person reads already while the work goes on; scripts get all of it with the answer. */
export function meanwhile(lines: Lines): void {
  if (asJson) return
  clearProgress()
  say(lines)
}

/** What other people wrote may steer a terminal; other programs need it as it is, as a patch. */
function say(lines: Lines): void {
  const text = textOf(lines)
  if (text) console.log(process.stdout.isTTY ? visibleText(text) : text)
}

function textOf(lines: Lines): string {
  return [lines].flat().filter(Boolean).join('\n')
}

/** More than this many rows push away whatever stood on the screen before. */
const ROWS_MOST = 200

/**
 * The rows of a list. A terminal gets them cut to its width, and of very many the newest, with the way to the rest; other
 * programs get all of them.
 */
export function rows(lines: string[], newest: 'first' | 'last' = 'first'): string[] {
  if (!process.stdout.isTTY) return lines
  const fitted = (newest === 'first' ? lines.slice(0, ROWS_MOST) : lines.slice(-ROWS_MOST)).map(fit)
  const left = lines.length - fitted.length
  if (left === 0) return fitted
  const command = ['quarn', ...wordsAsked().map(word => shellWord(word))].join(' ')
  const rest = `${left} more: \`${command} | more\` shows all`
  return newest === 'first' ? [...fitted, rest] : [rest, ...fitted]
}

function fit(line: string): string {
  const width = process.stdout.columns || Number.POSITIVE_INFINITY
  return line.length > width ? `${line.slice(0, width - 1)}…` : line
}

/** A path or name as a terminal can show it: one with control characters is quoted. */
export function shown(name: string): string {
  return /[\n\u2028\u2029]/.test(name) || plainText(name) !== name ? jsonText(name) : name
}

/** A project's name, which others on it can change: one that could read as a sentence of ours stands in quotes. */
export function projectShown(name: string): string {
  return /[`;]|: /.test(name) || name.split(' ').length > NAME_WORDS ? jsonText(name) : shown(name)
}

/**
 * JSON without the characters that may stand in it as they are, but end a line, steer a terminal, turn its text or show
 * to AI agents alone.
 */
export function jsonText(value: unknown): string {
  return JSON.stringify(value).replace(/[\u007f-\u009f\u2028-\u202e\u2066-\u2069]|\udb40[\udc00-\udc7f]/g, inCodes)
}

/** "1 file", "3 files". */
export function count(number: number, thing: string): string {
  return `${number} ${number === 1 ? thing : `${thing}s`}`
}
