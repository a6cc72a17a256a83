// What pages ask of the main process, the same under both hosts: one table of handlers behind one guard.
import { messageOf } from '../base/texts.ts'
import type { Caller, Channels, Handler } from './desktop.ts'

/** An error travels as a value: what a host makes of thrown ones differs. */
export type Answer = { value?: unknown; error?: string }

export type Calls = {
  readonly channels: Channels
  /** Answers a request. */
  answer(caller: Caller, channel: string, values: unknown[]): Promise<Answer>
  /** Passes on a one-way message; its answer is for a page that waits. */
  hear(caller: Caller, channel: string, values: unknown[]): Answer
}

export function callsOfPages(log: (line: string) => void): Calls {
  const requests = new Map<string, Handler>()
  const messages = new Map<string, Handler>()
  let guard: ((caller: Caller, channel: string) => string | undefined) | undefined

  const refusal = (caller: Caller, channel: string): string | undefined => {
    const why = guard ? guard(caller, channel) : 'nobody guards the channels yet'
    // The guard itself notes what it refuses.
    if (!guard) log(`[ipc] ${channel}: ${why}`)
    return why
  }
  const run = (handlers: Map<string, Handler>, caller: Caller, channel: string, values: unknown[]): unknown => {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(caller, ...(values as never[]))
  }

  return {
    channels: {
      guard(refuses) {
        if (guard) throw new Error('the channels have their guard')
        guard = refuses
      },
      answer: (channel, handler) => add(requests, channel, handler),
      hear: (channel, handler) => add(messages, channel, handler),
      drop(channel) {
        requests.delete(channel)
        messages.delete(channel)
      },
    },
    async answer(caller, channel, values) {
      const error = refusal(caller, channel)
      if (error) return { error }
      try {
        return { value: await run(requests, caller, channel, values) }
      } catch (error) {
        return { error: messageOf(error) }
      }
    },
    hear(caller, channel, values) {
      if (refusal(caller, channel)) return { value: null }
      try {
        return { value: run(messages, caller, channel, values) }
      } catch (error) {
        log(`[ipc] ${channel}: ${messageOf(error)}`)
        return { error: messageOf(error) }
      }
    },
  }
}

function add(handlers: Map<string, Handler>, channel: string, handler: Handler): void {
  if (handlers.has(channel)) throw new Error(`'${channel}' has a handler`)
  handlers.set(channel, handler)
}
