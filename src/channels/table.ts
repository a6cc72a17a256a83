import type { Mark, TakenBy } from './marks.ts'
import type { Person, Reply } from './person.ts'

export type Marks = readonly Mark<unknown>[]
type Request<M extends Marks = Marks> = { kind: 'request'; channel: string; marks: M }
type Send<M extends Marks = Marks> = { kind: 'send'; channel: string; marks: M }
export type Push = { kind: 'push'; channel: string; to: 'main window' | 'every window'; armedBy?: string }
export type Entry = Request | Send | Push | Reply<unknown[]>
export type Table = Record<string, Entry>

/** The page asks and waits for the answer. */
export const request = <const M extends Marks>(channel: string, marks: M): Request<M> => ({
  kind: 'request',
  channel,
  marks,
})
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

type Taken<M extends Marks> = { -readonly [I in keyof M]: TakenBy<M[I]> }
type Handler<E> =
  E extends Request<infer M>
    ? (...args: Taken<M>) => unknown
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
type Member<E, H> =
  E extends Request<infer M>
    ? H extends (...args: infer Names) => infer Answer
      ? (...args: Given<M, Names>) => Promise<Awaited<Answer>>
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
