import type { Choice } from '../desktop/desktop.ts'

/**
 * Whoever sits before the page that asked. Handlers meet people only through this, never through a window. It has no way to
 * ask them whether something may be done: a line of the tables that `asks` does that.
 */
export type Person = {
  /** Tells the pages apart; the same for as long as the page's window lives. */
  readonly page: number
  /** Lets them choose files or folders; an empty list is a no. */
  choose(choice: Choice, over?: Over): Promise<string[]>
  /** Tells the page that asked, if it is still there. */
  tell<Payload extends unknown[]>(event: Reply<Payload>, ...payload: Payload): void
  /** Calls `act` once when that page is gone or shows another document. Answers what takes that back. */
  whenGone(act: () => void): () => void
}

/**
 * Which window a chooser belongs to: the focused one (else the first), that of the page which asked (else none), that of the
 * page (else the focused, else the first), or the main window.
 */
type Over = 'focused' | 'caller' | 'caller-focused' | 'main'

/** A push that only the page which asked is told. */
export type Reply<Payload extends unknown[]> = { kind: 'reply'; channel: string; payload?: Payload }
