import { fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { isBusyStatus } from './ask-cloud.ts'

const MOST = 200

/** "the vault answered 503 reading the tags: it cannot answer right now, try again shortly". */
export function answeredWords({ status, text = '' }: { status: number; text?: string }, doing = ''): string {
  const why = ownWords(text) || (isBusyStatus(status) ? 'it cannot answer right now, try again shortly' : '')
  return `the vault answered ${status}${doing && ` ${doing}`}${why && `: ${why}`}`
}

/** What an answer that refuses says for people, in one line: it may name them and what they wrote. */
export function ownWords(text: string): string {
  const { message, error } = fieldsOf(text)
  // What stands before a vault that is away answers with a page.
  const isForPeople = !/^\s*[<{[]/.test(text)
  return plainLine(message) || plainLine(error) || (isForPeople ? plainLine(text).slice(0, MOST) : '')
}
