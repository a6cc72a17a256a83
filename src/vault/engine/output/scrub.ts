import { CLOUD_SILENT, TOKEN_UNANSWERED } from '../../cloud/unreachable-words.ts'
import { updateRequired } from '../../cloud/update-required.ts'
import { detailSaid, ERROR_MARK, OLDER_FORMAT_WORDS } from './older-saves.ts'
import { heldOpenWords, STACK_LINE } from './open-elsewhere.ts'

/** What online runs tell first, also when they fail then. */
const BEGINNING =
  /^(?:Remote latest revision is [0-9a-f]{64}|\d+ revision\(s\) ahead of remote|Pushing \d+ fragment\(s\))\s*$/gim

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
