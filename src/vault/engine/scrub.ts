/*
 * Puts an engine's error text into one line: the older-format words win, then the held-open words,
 * and otherwise the text's own lines are joined.
 */
import { heldOpenWords, STACK_LINE } from '../../base/held-open.ts'
import { detailSaid, ERROR_MARK, OLDER_FORMAT_WORDS } from './older-saves.ts'

/** The engine's error text as one line for a person. */
export function scrubKelm(text: string): string {
  if (detailSaid(text) !== text) return OLDER_FORMAT_WORDS
  return heldOpenWords(text) ?? plainLines(text).join(' ').replace(/\s+/g, ' ')
}

/**
 * Trimming comes first, so STACK_LINE is tested without indentation.
 */
function plainLines(text: string): string[] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(line => !STACK_LINE.test(line))
    .map(line => line.replace(ERROR_MARK, '').trim())
    .filter(line => line !== '')
}
