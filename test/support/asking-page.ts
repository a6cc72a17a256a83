import { expect } from 'vitest'
import type { Person } from '../../src/channels/person.ts'
import { type HandlersOf, register, type Table, type Windows } from '../../src/channels/table.ts'
import type { Box, Caller, Choice, Handler } from '../../src/desktop/desktop.ts'

/** A page without a window: what it asks goes through the table and its marks, as from a real one. */
export function askingPage() {
  const answers = new Map<string, Handler>()
  const told: { channel: string; payload: unknown[] }[] = []
  /** What the person at the page answers; by default they close every box and chooser. */
  const says = {
    button: (box: Box): number => box.cancel,
    choice: (_: Choice): string[] => [],
  }
  const asked: Array<Box | Choice> = []
  const person: Person = {
    page: 1,
    async ask(box) {
      // What Velloran itself suggested is no trick of a page's.
      if (!box.text.startsWith('Keep the history of')) expect(box.standard, 'Enter means no').toBe(box.cancel)
      asked.push(box)
      return says.button(box)
    },
    async choose(choice) {
      asked.push(choice)
      return says.choice(choice)
    },
    tell: ({ channel }, ...payload) => void told.push({ channel, payload }),
    whenGone: () => () => {},
  }
  const windows: Windows = {
    channels: {
      guard() {},
      answer: (channel, handler) => void answers.set(channel, handler),
      hear: (channel, handler) => void answers.set(channel, handler),
      drop: channel => void answers.delete(channel),
    },
    personOf: () => person,
    push: (_, channel, ...payload) => void told.push({ channel, payload }),
  }
  return {
    says,
    asked,
    told,
    person,
    has: <T extends Table>(table: T, handlers: HandlersOf<T>) => register(windows, table, handlers),
    ask: async <Answer = Record<string, unknown>>(channel: string, ...sent: unknown[]) =>
      (await answers.get(channel)!({} as Caller, ...(sent as never[]))) as Answer,
    heard: (channel: string) => told.filter(event => event.channel === channel).map(({ payload }) => payload[0]),
  }
}
