import type { Question } from '../base/question.ts'
import type { Refused } from '../base/refused.ts'
import type { Caller, Channels } from '../desktop/desktop.ts'
import type { PageSide } from '../desktop/page-side.ts'
import type { Mark, TakenBy } from './marks.ts'
import type { Person, Reply } from './person.ts'

type Marks = readonly Mark<unknown>[]
/** What a script in the page could do by a line, if one came in. */
type Harm = 'looks' | 'changes' | 'asks'
type Request<H extends Harm = Harm, M extends Marks = Marks> = { kind: H; channel: string; marks: M }
type Send<M extends Marks = Marks> = { kind: 'send'; channel: string; marks: M }
type Push = { kind: 'push'; channel: string; to: 'main window' | 'every window'; armedBy?: string }
type Entry = Request | Send | Push | Reply<unknown[]>
export type Table = Record<string, Entry>

const request =
  <H extends Harm>(kind: H) =>
  <const M extends Marks>(channel: string, marks: M): Request<H, M> => ({ kind, channel, marks })
/** The page wants to know or to see something, which stays as it is. */
export const looks = request('looks')
/** The page has something done that the person can take back, or that harms nobody. */
export const changes = request('changes')
/**
 * For what runs a program, lets somebody in, sends something to strangers, erases for good or touches the account: the
 * handler answers a `Deed`, and the person is asked before it is done.
 */
export const asks = request('asks')

/** `act` does just what the question names, whatever the page has changed meanwhile: both come from one reading. */
export type Deed<Done = unknown> = {
  /** Each needs its yes, in this order; without any, it is done at once. */
  question: Question | Question[] | undefined
  act(): Done
  /** What the page is answered when the person says no, where it knows other words for that. */
  no?(): unknown
}
export const NOT_ALLOWED = {
  ok: false,
  code: 'not_confirmed',
  error: 'not done: you did not allow it',
} as const satisfies Refused

/** The page tells, and hears nothing back. */
export const send = <const M extends Marks>(channel: string, marks: M): Send<M> => ({ kind: 'send', channel, marks })
/** The page is told. With `armedBy`, only from the first time that it asked on that channel. */
export const push = (channel: string, more: { to?: Push['to']; armedBy?: string } = {}): Push => ({
  kind: 'push',
  channel,
  to: 'main window',
  ...more,
})
export const reply = <Payload extends unknown[]>(channel: string): Reply<Payload> => ({ kind: 'reply', channel })

/** The person who asked: a mark that takes no argument of the page's. */
export const person = (() => {}) as unknown as Mark<Person>

/** What the channels need of the windows. */
export type Windows = {
  channels: Channels
  personOf(caller: Caller): Person
  /** Whether the person before the calling page says yes. */
  agrees(caller: Caller, question: Question): Promise<boolean>
  /** Pushes to the main window's page, or to every window's; one that is gone is skipped. */
  push(to: Push['to'], channel: string, ...payload: unknown[]): void
}
type Run = (...args: unknown[]) => unknown

/** Puts every handler on its channel. */
export function register<T extends Table>(windows: Windows, table: T, handlers: HandlersOf<T>): void {
  for (const [name, entry] of Object.entries(table)) {
    const run = (handlers as Record<string, Run>)[name]!
    if (entry.kind === 'looks' || entry.kind === 'changes') {
      windows.channels.answer(entry.channel, answering(windows, entry.marks, run))
    }
    if (entry.kind === 'asks') windows.channels.answer(entry.channel, onceAllowed(windows, entry.marks, run))
    if (entry.kind === 'send') windows.channels.hear(entry.channel, answering(windows, entry.marks, run))
    if (entry.kind === 'push') relay(windows, entry, run)
  }
}

function answering({ personOf }: Windows, marks: Marks, run: Run) {
  return (caller: Caller, ...sent: unknown[]) => {
    const left = [...sent]
    return run(...marks.map(mark => (mark === person ? personOf(caller) : mark(left.shift()))))
  }
}

function onceAllowed(windows: Windows, marks: Marks, plan: Run) {
  const planned = answering(windows, marks, plan)
  return async (caller: Caller, ...sent: unknown[]) => {
    const { question = [], act, no = () => NOT_ALLOWED } = (await planned(caller, ...sent)) as Deed
    for (const one of [question].flat()) if (!(await windows.agrees(caller, one))) return no()
    return act()
  }
}

/** Joins the event's listeners once: at the start, or when a page first asks for it. */
function relay(windows: Windows, { channel, to, armedBy }: Push, join: Run): void {
  const tell = (...payload: unknown[]) => windows.push(to, channel, ...payload)
  if (!armedBy) return void join(tell)
  let armed = false
  windows.channels.answer(armedBy, () => {
    if (!armed) {
      armed = true
      join(tell)
    }
    return true
  })
}

/** A table's members as the page calls them: each sends its own number of arguments, whatever it was given. */
export function members(side: PageSide, table: Table): Record<string, unknown> {
  return Object.fromEntries(Object.entries(table).map(([name, entry]) => [name, member(side, entry)]))
}

function member(side: PageSide, entry: Entry) {
  if ('marks' in entry) {
    const marks = entry.marks.filter(mark => mark !== person)
    const args = (given: unknown[]) => marks.map((mark, at) => (mark.sends ? mark.sends(given[at]) : given[at]))
    if (entry.kind === 'send') return (...given: unknown[]) => side.send(entry.channel, ...args(given))
    return (...given: unknown[]) => side.request(entry.channel, ...args(given))
  }
  return (told: (...payload: unknown[]) => void) => {
    if (entry.kind === 'push' && entry.armedBy) side.request(entry.armedBy).catch(() => {})
    return side.listen(entry.channel, (...payload: unknown[]) => told(...payload))
  }
}

type Taken<M extends Marks> = { -readonly [I in keyof M]: TakenBy<M[I]> }
type Handler<E> =
  E extends Request<infer H, infer M>
    ? (...args: Taken<M>) => H extends 'asks' ? Deed | Promise<Deed> : unknown
    : E extends Send<infer M>
      ? (...args: Taken<M>) => void
      : (tell: (...payload: unknown[]) => void) => unknown
/** One handler for each entry: what answers a request, or what a push's listener is added to. */
export type HandlersOf<T extends Table> = { [K in keyof T as T[K] extends Reply<unknown[]> ? never : K]: Handler<T[K]> }

/** What the page gives: the names are those of the handler's arguments. */
type Given<M extends Marks, Names extends readonly unknown[]> = M extends readonly [
  Mark<Person>,
  ...infer More extends Marks,
]
  ? Names extends [unknown, ...infer Others]
    ? Given<More, Others>
    : []
  : { [I in keyof Names]: I extends keyof M ? TakenBy<M[I]> : undefined }
type Answered<Answer> = Awaited<Answer> extends infer Given ? Done<Given> : never
type Done<Given> = Given extends { question: unknown; act(): infer Answer }
  ? Awaited<Answer> | (Given extends { no(): infer Answer } ? Answer : typeof NOT_ALLOWED)
  : Given
type Member<E, H> =
  E extends Request<Harm, infer M>
    ? H extends (...args: infer Names) => infer Answer
      ? (...args: Given<M, Names>) => Promise<Answered<Answer>>
      : never
    : E extends Send<infer M>
      ? (...args: Taken<M>) => void
      : E extends Reply<infer Payload>
        ? (told: (...payload: Payload) => void) => () => void
        : H extends (tell: infer Tell) => unknown
          ? (told: Tell) => () => void
          : never
/** The page's side: each member with the answer that its handler gives. */
export type PageOf<T extends Table, H> = { [K in keyof T]: Member<T[K], K extends keyof H ? H[K] : never> }
