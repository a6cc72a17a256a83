import { relative } from 'node:path'
import { firstFew } from '../../../base/texts.ts'
import { CLOUD_SILENT, TOKEN_UNANSWERED } from '../../cloud/no-cloud-words.ts'
import { updateRequired } from '../../cloud/update-required.ts'
import { detailSaid, ERROR_MARK, OLDER_FORMAT_WORDS } from '../older-saves.ts'
import { DOT } from '../vault-paths.ts'

/** What online runs tell first, also when they fail then. */
const BEGINNING =
  /^(?:Remote latest revision is [0-9a-f]{64}|\d+ revision\(s\) ahead of remote|Pushing \d+ fragment\(s\))\s*$/gim

const HELD_OPEN = ' is held open by another program: close it and sync again'
const UNREADABLE = / can't be read(?: \([^)]*\))?: nothing was changed$/
/** A line of the engine's that tells where in its code it failed. */
const STACK_LINE = /^at (?:\w\S*\.rs:\d+|kelm-)/

/** The engine's error text as one line for a person. */
export function scrubKelm(text: string): string {
  if (detailSaid(text) !== text) return OLDER_FORMAT_WORDS
  return heldOpenWords(text) ?? plainLines(text).join(' ').replace(/\s+/g, ' ')
}

/** The same, cut as `slice` cuts it, but why the cloud gave no token is told whole. */
export function cutKelm(text: string, start: number, end?: number): string {
  if (text.includes(TOKEN_UNANSWERED)) return CLOUD_SILENT
  const tooOld = updateRequired()
  if (tooOld && text.includes(tooOld.message)) return `${tooOld.message} ${tooOld.how}`
  return scrubKelm(text.replace(BEGINNING, '')).slice(start, end).trim()
}

function plainLines(text: string): string[] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(line => !STACK_LINE.test(line))
    .map(line => line.replace(ERROR_MARK, '').trim())
    .filter(line => line !== '')
}

/** The engine's refusal as one sentence about `what`. */
export function refusalLineOf(output: string, what = 'the operation'): string {
  const held = heldOpenWords(output)
  if (held) return held
  const lines = output.split('\n').map(line => line.trim())
  const error = lines
    .findLast(line => line.startsWith('[Error]'))
    ?.slice('[Error]'.length)
    .trim()
  if (error) return error.slice(0, 200)
  const last = lines.findLast(line => line !== '' && !line.startsWith('{') && !STACK_LINE.test(line))
  return last ? `${what} did not finish: ${last.slice(0, 160)}` : `${what} did not finish`
}

/** One sentence for the files that another program holds open, or that can't be read; undefined when the output names none. */
export function heldOpenWords(output: string): string | undefined {
  const lines = output.split('\n').map(line => line.replace(/^\s*\[Error\]\s*/, '').trim())
  const held = lines.filter(line => line.endsWith(HELD_OPEN)).map(line => line.slice(0, -HELD_OPEN.length).trim())
  const names = [...new Set(held)].filter(name => name !== '')
  if (names.length === 1) return `${names[0]}${HELD_OPEN}`
  if (names.length > 1) return `${firstFew(names)} are held open by another program: close them and sync again`
  return lines.find(line => UNREADABLE.test(line))
}

/** The same for a step of our own that failed: it names the file of the copy that the step was about. */
export function heldOpenHere(root: string, error: unknown, platform = process.platform): string | undefined {
  const { code = '', syscall, path = '', dest = '' } = error as NodeJS.ErrnoException & { dest?: string }
  const isRefused = platform === 'win32' && syscall === 'rename' && (code === 'EPERM' || code === 'EACCES')
  if (!isRefused && code !== 'EBUSY' && code !== 'ETXTBSY') return undefined
  const names = [dest, path].map(file => relative(root, file).replaceAll('\\', '/'))
  const name = names.find(file => !file.startsWith('..') && !file.startsWith(`${DOT}/`))
  return name && `${name} is held open by another program: close it and try again`
}
