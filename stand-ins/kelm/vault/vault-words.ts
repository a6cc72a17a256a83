/*
 * Turns a refusal of the vault into one line of text, chosen by its kind; the optional message and
 * wait are worked in only where they are given.
 */
import type { Refusal } from '../../store/frames.ts'

/** What each refusal of the vault is called, in the words that callers know. */
export function refusalWords(why: Refusal): string {
  switch (why.kind) {
    case 'unauthenticated':
      return 'Not authenticated: no authentication credentials'
    case 'token_stale': {
      const wait = why.retryAfter === undefined ? '' : ` {"retry_after": ${why.retryAfter}}`
      const message = why.message ?? 'this token has ended'
      // The prefix is added only when the message does not name token_stale already. With no
      // message and retryAfter 3 the text is: token_stale: this token has ended {"retry_after": 3}
      return `${message.includes('token_stale') ? '' : 'token_stale: '}${message}${wait}`
    }
    case 'deleted':
      return 'not authorized for this repository (this project was deleted from the cloud)'
    case 'unknown':
      return 'not authorized for this repository (this project is not in the cloud)'
    case 'taken_down':
      return `"${why.message}"`
    case 'no_access':
      return 'Not authorized to access repository'
    case 'busy':
      return `the vault is unavailable just now${why.message ? `: ${why.message}` : ''}`
    case 'already_exists':
      return 'this repository already exists'
    case 'other':
      return why.message
  }
}
