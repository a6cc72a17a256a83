import type { Question } from '../../src/base/question.ts'
import type { Person } from '../../src/channels/person.ts'
import { type HandlersOf, members, type PageOf, register, type Table, type Windows } from '../../src/channels/table.ts'
import type { Caller, Choice, Handler } from '../../src/desktop/desktop.ts'
import type { PageSide } from '../../src/desktop/page-side.ts'

/** A page without a window: what it asks goes through the table and its marks, as from a real one. */
export function askingPage() {
  const answers = new Map<string, Handler>()
  const told: { channel: string; payload: unknown[] }[] = []
  /** What the person at the page answers; by default no to every question, and they close every chooser. */
  const says = {
    yes: (_: Question): boolean | Promise<boolean> => false,
    choice: (_: Choice): string[] => [],
  }
  const asked: Array<Question | Choice> = []
  const person: Person = {
    page: 1,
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
    async agrees(_, question) {
      asked.push(question)
      return says.yes(question)
    },
    push: (_, channel, ...payload) => void told.push({ channel, payload }),
  }
  return {
    says,
    asked,
    told,
    person,
    /** Answers the table's members as the page calls them. */
    has<T extends Table, H extends HandlersOf<T>>(table: T, handlers: H): PageOf<T, H> {
      register(windows, table, handlers)
      const request = async (channel: string, ...sent: unknown[]) =>
        answers.get(channel)!({} as Caller, ...(sent as never[]))
      return members({ request, send: request } as unknown as PageSide, table) as PageOf<T, H>
    },
    ask: async <Answer = Record<string, unknown>>(channel: string, ...sent: unknown[]) =>
      (await answers.get(channel)!({} as Caller, ...(sent as never[]))) as Answer,
    heard: (channel: string) => told.filter(event => event.channel === channel).map(({ payload }) => payload[0]),
  }
}
