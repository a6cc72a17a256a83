import { LONGEST_PATH } from '../base/file-names.ts'
import { asList, isRecord } from '../base/json-of.ts'

/** Makes what the page sent into what the handler takes. Nothing that comes from the page is trusted to have its type. */
export type Mark<Taken> = {
  (sent: unknown): Taken
  /** What the page's bridge already makes of the argument before it sends it, for the few that need it. */
  sends?(given: unknown): unknown
}
export type TakenBy<M> = M extends Mark<infer Taken> ? Taken : never

/** Where the page named no folder. An empty text would be the folder that the program was started in. */
const NO_FOLDER = '/no folder was named'

export const project: Mark<string> = sent => {
  const path = textOrEmpty(sent)
  return path === '' || path.length > LONGEST_PATH ? NO_FOLDER : path
}
export const asGiven: Mark<unknown> = sent => sent
export const text: Mark<string> = sent => String(sent)
export const textOrEmpty: Mark<string> = sent => String(sent ?? '')
export const trimmed: Mark<string> = sent => textOrEmpty(sent).trim()
export const textIfGiven: Mark<string | undefined> = sent => (sent ? String(sent) : undefined)
export const textUnlessNull: Mark<string | undefined> = sent => (sent == null ? undefined : String(sent))
export const textIfText: Mark<string | undefined> = sent => (typeof sent === 'string' ? sent : undefined)
export const filledText: Mark<string | undefined> = sent => textIfText(sent) || undefined
export const flag: Mark<boolean> = sent => sent === true
export const flagIfGiven: Mark<boolean | undefined> = sent => (typeof sent === 'boolean' ? sent : undefined)
export const list: Mark<unknown[]> = asList
export const texts: Mark<string[]> = sent => list(sent).map(String)
export const textsIfList: Mark<string[] | undefined> = sent => (Array.isArray(sent) ? texts(sent) : undefined)
export const filledTexts: Mark<string[]> = sent => texts(sent).filter(Boolean)
export const numberIfNumber: Mark<number | undefined> = sent => (typeof sent === 'number' ? sent : undefined)
export const number: Mark<number> = sent => Number(sent)
export const numberOrZero: Mark<number> = sent => Number(sent) || 0
export const numberOrNull: Mark<number | null> = sent => (sent == null ? null : Number(sent))
/** A plain record as it came; anything else is the empty one. */
export const record: Mark<Record<string, unknown>> = sent => recordIfGiven(sent) ?? {}
export const recordIfGiven: Mark<Record<string, unknown> | undefined> = sent => (isRecord(sent) ? sent : undefined)

export const whole =
  (least: number, most: number, otherwise: number): Mark<number> =>
  sent =>
    Math.min(most, Math.max(least, Math.floor(Number(sent) || otherwise)))

/** A number moved into these bounds; zero is one. */
export const bounded =
  (least: number, most: number, otherwise: number): Mark<number> =>
  sent =>
    Math.min(most, Math.max(least, Math.floor(numberIfNumber(sent) ?? otherwise) || least))

export const oneOf =
  <const Word extends string, const Else>(words: readonly Word[], otherwise: Else): Mark<Word | Else> =>
  sent =>
    words.find(word => word === sent) ?? otherwise

/** A record of which only these fields are taken; what a mark leaves out is absent. */
export const options =
  <Fields extends Record<string, Mark<unknown>>>(fields: Fields): Mark<{ [F in keyof Fields]: TakenBy<Fields[F]> }> =>
  sent => {
    const from = record(sent)
    const taken = Object.entries(fields).map(([name, mark]) => [name, mark(from[name])] as const)
    return Object.fromEntries(taken.filter(([, value]) => value !== undefined)) as never
  }

/** The same mark, for an argument that the bridge fills in when the page gave none. */
export const filled = <Taken>(mark: Mark<Taken>, otherwise: unknown): Mark<Taken> =>
  Object.assign((sent: unknown) => mark(sent), { sends: (given: unknown) => given ?? otherwise })

/** The same mark, for an argument that the bridge already settles itself. */
export const early = <Taken>(mark: Mark<Taken>): Mark<Taken> =>
  Object.assign((sent: unknown) => mark(sent), { sends: mark })
