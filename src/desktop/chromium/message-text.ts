// Values as text, between the main process and a page: JSON, with marks for what JSON loses. A record with the member "$" is
// such a mark. Kept are absent values, bytes, dates, errors, numbers that are not finite and lists with named fields; what
// can't be copied throws.

type Mark = { $: string; v?: unknown; x?: Record<string, unknown> }

export const asText = (value: unknown): string => JSON.stringify(marked(value))
export const fromText = (text: string): unknown => unmarked(JSON.parse(text))

function marked(value: unknown): unknown {
  if (value === undefined) return { $: 'absent' }
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : { $: 'number', v: String(value) }
  if (typeof value !== 'object') throw new Error(`a ${typeof value} cannot be copied`)
  if (Array.isArray(value)) return markedList(value)
  if (value instanceof ArrayBuffer) return { $: 'buffer', v: textOfBytes(new Uint8Array(value)) }
  if (ArrayBuffer.isView(value))
    return { $: 'bytes', v: textOfBytes(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) }
  if (value instanceof Date) return { $: 'date', v: value.getTime() }
  if (value instanceof Error) return { $: 'error', v: value.message }
  if (value instanceof Map || value instanceof Set || value instanceof Promise)
    throw new Error(`a ${value.constructor.name} cannot be copied`)
  const record = each(value, marked)
  return '$' in record ? { $: 'record', v: record } : record
}

function markedList(list: unknown[]): unknown {
  const items = Array.from(list, marked)
  const names = Object.keys(list)
  if (names.length <= list.length) return items
  const fields = Object.fromEntries(names.slice(list.length).map(name => [name, marked(list[name as never])]))
  return { $: 'list', v: items, x: fields }
}

function unmarked(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(unmarked)
  if (!('$' in value)) return each(value, unmarked)
  const { $, v, x } = value as Mark
  if ($ === 'absent') return undefined
  if ($ === 'number') return Number(v)
  if ($ === 'bytes') return bytesOfText(v as string)
  if ($ === 'buffer') return bytesOfText(v as string).buffer
  if ($ === 'date') return new Date(v as number)
  if ($ === 'error') return new Error(v as string)
  if ($ === 'list') return Object.assign((v as unknown[]).map(unmarked), each(x!, unmarked))
  return each(v as object, unmarked)
}

function each(record: object, change: (value: unknown) => unknown): Record<string, unknown> {
  const changed: Record<string, unknown> = {}
  for (const name of Object.keys(record)) {
    const value = change(record[name as never])
    // Assigned, this name would change what the record is.
    if (name === '__proto__') Object.defineProperty(changed, name, { value, enumerable: true, writable: true })
    else changed[name] = value
  }
  return changed
}

type InPage = { toBase64(): string }
type PageBytes = { fromBase64(text: string): Uint8Array<ArrayBuffer> }

function textOfBytes(bytes: Uint8Array): string {
  if (typeof Buffer === 'undefined') return (bytes as unknown as InPage).toBase64()
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}

function bytesOfText(text: string): Uint8Array<ArrayBuffer> {
  if (typeof Buffer === 'undefined') return (Uint8Array as unknown as PageBytes).fromBase64(text)
  // A copy of its own: a short Buffer shares its memory with others.
  return new Uint8Array(Buffer.from(text, 'base64'))
}
