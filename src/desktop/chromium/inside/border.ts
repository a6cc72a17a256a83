// The border between two worlds of one page: functions go over as stand-ins, promises as promises, all else as copies. The
// worlds share a document element that no script of the page can reach: its events run at once, and the browser copies their
// details.

type Sent =
  | { is: 'function'; number: number }
  | { is: 'promise'; number: number }
  | { is: 'list'; items: Sent[]; fields: Record<string, Sent> }
  | { is: 'record'; members: Record<string, Sent> }
  | { is: 'thrown'; value: unknown }
  | { is: 'value'; value: unknown }
type Call = { to: number; values: Sent[] }

type Border = {
  /** The first function ever lent has the number 0, the next 1. */
  lend(lent: (...values: never[]) => unknown): void
  call(number: number, values: unknown[]): unknown
}

/** The number under which a promise is settled on the other side. */
const SETTLE = -1

/** Both worlds call this with the same door and with each other's names. */
export function border(door: EventTarget, mine: string, theirs: string): Border {
  const lent: Array<(...values: never[]) => unknown> = []
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>()
  let promised = 0
  let back: Sent | undefined

  const packed = (value: unknown): Sent => {
    if (typeof value === 'function') return { is: 'function', number: lent.push(value as () => unknown) - 1 }
    if (typeof value !== 'object' || value === null) return { is: 'value', value }
    if (value instanceof Promise) {
      const number = ++promised
      value.then(
        result => call(SETTLE, [number, true, result]),
        error => call(SETTLE, [number, false, error]),
      )
      return { is: 'promise', number }
    }
    if (Array.isArray(value)) {
      const fields = Object.entries(value).slice(value.length)
      return { is: 'list', items: Array.from(value, packed), fields: packedAll(fields) }
    }
    if (isPlain(value)) return { is: 'record', members: packedAll(Object.entries(value)) }
    return { is: 'value', value }
  }
  const packedAll = (entries: Array<[string, unknown]>): Record<string, Sent> =>
    Object.fromEntries(entries.map(([name, value]) => [name, packed(value)]))

  const taken = (sent: Sent): unknown => {
    if (sent.is === 'function') return (...values: unknown[]) => call(sent.number, values)
    if (sent.is === 'promise') return new Promise((resolve, reject) => promises.set(sent.number, { resolve, reject }))
    if (sent.is === 'list') return Object.assign(sent.items.map(taken), takenAll(sent.fields))
    if (sent.is === 'record') return takenAll(sent.members)
    return sent.value
  }
  const takenAll = (members: Record<string, Sent>): Record<string, unknown> =>
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, taken(member)]))

  const call = (to: number, values: unknown[]): unknown => {
    back = undefined
    door.dispatchEvent(new CustomEvent(theirs, { detail: { to, values: values.map(packed) } satisfies Call }))
    const answer = back as Sent | undefined
    back = undefined
    if (answer?.is === 'thrown') throw answer.value
    return answer && taken(answer)
  }
  const settle = (number: number, fine: boolean, value: unknown): void => {
    promises.get(number)?.[fine ? 'resolve' : 'reject'](value)
    promises.delete(number)
  }

  door.addEventListener(mine, event => {
    const { to, values } = (event as CustomEvent<Call>).detail
    let answer: Sent
    try {
      const given = values.map(taken) as never[]
      answer = packed(to === SETTLE ? settle(given[0]!, given[1]!, given[2]!) : lent[to]?.(...given))
    } catch (error) {
      answer = { is: 'thrown', value: error instanceof Error ? error : String(error) }
    }
    door.dispatchEvent(new CustomEvent(`${theirs}:back`, { detail: answer }))
  })
  door.addEventListener(`${mine}:back`, event => {
    back = (event as CustomEvent<Sent>).detail
  })
  return { lend: it => void lent.push(it), call }
}

/** A record of any world: each has an `Object` of its own. */
function isPlain(value: object): boolean {
  const proto = Object.getPrototypeOf(value)
  return proto === null || Object.getPrototypeOf(proto) === null
}
