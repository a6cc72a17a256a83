import { statfsSync } from 'node:fs'
import { isHash } from '../src/base/ids.ts'
import { inCodes, plainText, visibleText } from '../src/base/plain-text.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { localTime } from '../src/base/times.ts'
import { vaultHost } from '../src/install/vault-host.ts'
import { currentShareCredential } from '../src/vault/cloud/credential.ts'
import { KEPT_OFF_WORDS, REMOTE_GONE } from '../src/vault/cloud/no-cloud-words.ts'
import { SIGN_IN_FIRST } from '../src/vault/cloud/vault-requests.ts'
import { wordsAsked } from './command-list.ts'
import { namingProject, projectAsked } from './name-project-in-advice.ts'
import { clearProgress } from './progress.ts'
import { isClosedProject, type Refusable, wayOn, waysOn } from './refusal-advice.ts'
import { fitted } from './terminal-width.ts'

/** The exit status of a command that was called wrongly; one that was refused or failed has 1. */
export const CALLED_WRONGLY = 2

export type Answer = { ok: boolean; error?: string }

/** What a person reads of an answer; empty lines are left out. */
export type Lines = string | undefined | (string | undefined)[]

type Done<A> = Exclude<A, { ok: false }>

/** How many words a project's name has at most without looking like a sentence. */
const NAME_WORDS = 6

let asJson = false
let lastNote = ''
let whyLost = (): string | undefined => undefined

/** A project may go while a command is at work there, with its drive: any refusal is for that then, whatever it says. */
export function refuseFirstFor(why: () => string | undefined): void {
  whyLost = why
}

/** Answers are printed for scripts from now on. */
export function answerAsJson(on: boolean): void {
  asJson = on
}

/**
 * Prints how an operation ended: its own record for scripts, lines for people. A refusal goes to the error output in
 * the operation's own words, and the process fails.
 */
export function answer<A extends Answer>(told: A, lines: (done: Done<A>) => Lines): void {
  clearProgress()
  const lost = told.ok ? undefined : whyLost()
  const isClosed = !told.ok && isClosedProject(told.error)
  const given = lost
    ? { ...told, error: lost }
    : isClosed
      ? { ...told, code: REMOTE_GONE, error: KEPT_OFF_WORDS }
      : told
  if (!given.ok && given.error?.startsWith('Not authenticated:')) given.error = SIGN_IN_FIRST
  if (asJson) console.log(jsonText(withCommonNames(given)))
  else if (given.ok) say(lines(given as Done<A>))
  if (given.ok) return
  process.exitCode = 1
  // The engine marks its refusals so.
  aside((given.error ?? 'it did not work').replace(/^\[Error\] /, ''))
  aside(wayOn(given.error ?? ''))
  const project = projectAsked()
  if (isClosed && project) adviseOn(given, { project })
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

/** Refuses what the tool itself cannot do. */
export function refuse(error: string): void {
  answer({ ok: false, error }, () => [])
}

/** Refuses words that no project and no moment would make right. */
export function refuseCall(error: string): void {
  refuse(error)
  process.exitCode = CALLED_WRONGLY
}

/** Adds the ways on from a refusal of the vault or the cloud. */
export function adviseOn(given: Refusable, { project }: { project: Parameters<typeof waysOn>[1] }): void {
  advise(waysOn(given, project))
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
  const note = systemPlain(namingProject(text))
  if (note !== lastNote) print(note)
  lastNote = note
}

/** Of a move, people know only the place that is theirs. */
const DENIED =
  /(?:EACCES|EPERM|EROFS): [^,]*, \w+ (?:'[^']*velloran-tmp[^']*' -> )?('[^']*')(?: -> '[^']*velloran-tmp[^']*')?/g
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

/** Whoever reads the output may stop before its end, as `head` does. */
export function endWhenUnread(): void {
  process.stdout.on('error', ({ code, message }: NodeJS.ErrnoException) => {
    if (code === 'EPIPE') process.exit()
    advise(`the answer could not be written: ${message}`)
    process.exit(1)
  })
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
  const columns = process.stdout.columns || Number.POSITIVE_INFINITY
  const some = newest === 'first' ? lines.slice(0, ROWS_MOST) : lines.slice(-ROWS_MOST)
  const printed = some.map(line => fitted(line, columns))
  const left = lines.length - printed.length
  if (left === 0) return printed
  const command = ['quarn', ...wordsAsked().map(word => shellWord(word))].join(' ')
  const rest = `${left} more: \`${command} | more\` shows all`
  return newest === 'first' ? [...printed, rest] : [rest, ...printed]
}

/** Tells of an answer that the vault could not be asked for how old it is. */
export function asItStood(offline: { fetchedAt: number; isClosed?: true } | undefined): string | undefined {
  const isClosed = offline?.isClosed || projectAsked()?.remoteGoneAt !== undefined
  const closed = isClosed && 'the cloud does not open this project to you any more'
  const why = currentShareCredential() === '' ? 'nobody is signed in' : closed || 'the vault cannot be reached'
  return offline && `${why}: this is how it stood at ${localTime(offline.fetchedAt)}`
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
