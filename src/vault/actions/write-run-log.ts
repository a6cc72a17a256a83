import { redactLog, redactorOf } from './redact-log.ts'
import type { RunOutcome } from './run-claim.ts'
import { boundedLog } from './run-log-limit.ts'

/** How a run ended. */
export type RunEnd = { outcome: RunOutcome; why?: string; exit?: number; made?: string }

/** The log of one run, in which its secrets never stand. */
export type RunLogBook = ReturnType<typeof runLogBook>

export function runLogBook(secrets: Iterable<unknown>) {
  const log = boundedLog()
  const redact = (text: string) => redactLog(text, secrets)
  return {
    redact,
    /** One line of the runner's own; a text that begins with a line end leaves an empty line before it. */
    note(line: string): void {
      log.add(redact(`${line}\n`))
    },
    /** Takes a step's output as it comes. Each of the two streams may hold one half of a secret while the other writes. */
    stepOutput() {
      const streams = { out: redactorOf(secrets), err: redactorOf(secrets) }
      return {
        piece: (stream: 'out' | 'err', text: string) => log.add(streams[stream].push(text)),
        end: () => log.add(streams.out.end() + streams.err.end()),
      }
    },
    text: () => redact(log.text()),
  }
}
