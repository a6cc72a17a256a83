import { fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { isBusyStatus } from './ask-cloud.ts'

const MOST = 200

/** "the vault answered 503 reading the tags: it cannot answer right now, try again shortly". */
export function answeredWords({ status, text = '' }: { status: number; text?: string }, doing = ''): string {
  const said = ownWords(text)
  return `the vault answered ${status}${doing && ` ${doing}`}${said ? `: ${said}` : tryLater(status)}`
}

/** What an answer that refuses says for people, in one line: it may name them and what they wrote. */
export function ownWords(text: string): string {
  const { message, error } = fieldsOf(text)
  // What stands before a vault that is away answers with a page.
  const isForPeople = !/^\s*[<{[]/.test(text)
  return plainLine(message) || plainLine(error) || (isForPeople ? plainLine(text).slice(0, MOST) : '')
}

/** Ends the sentence that names a status, which few people can read. */
export function tryLater(status: number): string {
  return isBusyStatus(status) ? ': it cannot answer right now, try again shortly' : ''
}
