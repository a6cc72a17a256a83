// Electron copies what goes from the bridge into the page's own world, and its copies of lists lose their named fields. So
// such a list travels as a record, and the page's world makes a list of it again.

type Call = (...values: unknown[]) => unknown

/** The name of the member by which such a record is known. */
const MARK = 'desktop:list'

/** What the bridge's side of the border gives out: everything that leaves it is packed. */
function packedApi(value: unknown): unknown {
  if (typeof value === 'function') return packedCall(value as Call)
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return packed(value)
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, packedApi(member)]))
}

function packedCall(call: Call): Call {
  return (...values) => {
    // Functions of the page are called with what the bridge has, too.
    const given = values.map(value => (typeof value === 'function' ? packingArguments(value as Call) : value))
    const answer = call(...given)
    if (answer instanceof Promise) return answer.then(packed)
    return typeof answer === 'function' ? answer : packed(answer)
  }
}

const packingArguments =
  (call: Call): Call =>
  (...values) =>
    call(...values.map(packed))

function packed(value: unknown): unknown {
  if (!Array.isArray(value)) return value
  const fields = Object.entries(value).slice(value.length)
  return fields.length > 0 ? { [MARK]: [...value], fields: Object.fromEntries(fields) } : value
}

/** Runs in the page's own world, from its text alone: it may use nothing from around it. */
export function publishUnpacked(name: string, api: unknown, mark: string): void {
  type Run = (...values: unknown[]) => unknown
  const unpacked = (value: unknown): unknown => {
    const list = typeof value === 'object' && value !== null && (value as Record<string, unknown>)[mark]
    return Array.isArray(list) ? Object.assign([...list], (value as { fields: object }).fields) : value
  }
  const taking =
    (call: Run): Run =>
    (...values) =>
      call(...values.map(unpacked))
  const whole = (value: unknown): unknown => {
    if (typeof value === 'function') {
      return (...values: unknown[]) => {
        const answer = value(...values.map(given => (typeof given === 'function' ? taking(given as Run) : given)))
        return answer instanceof Promise ? answer.then(unpacked) : unpacked(answer)
      }
    }
    if (typeof value !== 'object' || value === null || Array.isArray(value) || mark in value) return unpacked(value)
    return Object.freeze(Object.fromEntries(Object.entries(value).map(([key, member]) => [key, whole(member)])))
  }
  Object.defineProperty(globalThis, name, { value: whole(api), enumerable: true })
}

/** What `publishUnpacked` is called with. */
export const publication = (name: string, api: Record<string, unknown>): [string, unknown, string] => [
  name,
  packedApi(api),
  MARK,
]
