/** What tests force the service to do. */
type Switches = {
  /** The first line of a connection, in place of asking who the client is; empty for silence. */
  greeting?: string
  /** Ends each new connection before a word. */
  hangUp?: boolean
  deny?: boolean
  /** How long the answers to a verb wait, in ms. */
  late?: Record<string, number>
  /** Verbs that get no answer. */
  silent?: string[]
  /** What stands in place of the next answer to a verb, whatever it is. */
  instead?: Record<string, string>
  /** Ends the connection when a verb comes in, once. */
  dropAt?: string
  /** Bytes that go out at a time. */
  pieces?: number
}

let switches: Switches = {}

export const forced = (): Switches => switches

/** Replaces all that was forced before. */
export function setSwitches(given: unknown): void {
  switches = given as Switches
}
