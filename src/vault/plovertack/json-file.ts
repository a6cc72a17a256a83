import { isRecord } from '../../base/json-of.ts'
import { readText, removeFile, type WriteOptions, writeAtomic } from './agent-file.ts'

export type JsonRecord = Record<string, unknown>
type ReadJson = { ok: true; json: JsonRecord; existed: boolean } | { ok: false; error: string }

/** Reads an agent's JSON file. One that is not plain JSON is for its owner alone to change. */
export function readJson(path: string): ReadJson {
  const text = readText(path)
  if (text === undefined) return { ok: true, json: {}, existed: false }
  const plain = text.replace(/^\uFEFF/, '')
  if (!plain.trim()) return { ok: true, json: {}, existed: true }
  try {
    const json: unknown = JSON.parse(plain)
    if (isRecord(json)) return { ok: true, json, existed: true }
    return { ok: false, error: 'not a JSON object: left as it is' }
  } catch {
    return { ok: false, error: 'not plain JSON (comments or trailing commas?): left as it is' }
  }
}

/** The blanks by which a file that we made is known again: it goes with the last of what we wrote into it. */
const MADE = '{    '

/** Writes the value into the file. What the file holds of it already keeps its place and layout. */
export function writeJson(path: string, value: JsonRecord, options: WriteOptions = {}): void {
  const old = readJson(path)
  const isNew = old.ok && !old.existed
  const text = isNew ? `${MADE}${JSON.stringify(value, null, 2).slice(1)}\n` : editJson(readText(path) ?? '', value)
  if (text.trim() === `${MADE}}`) removeFile(path)
  else writeAtomic(path, text, options)
}

export function isMadeByUs(path: string): boolean {
  return readText(path)?.startsWith(`${MADE}\n`) ?? false
}

/** Whether both have the same members in the same order. */
export function same(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/**
 * Changes the value that a JSON text holds. Whatever both values have keeps its text, layout included, and what is
 * taken out again leaves the text as it was before it came. The text must be a JSON object, or blank.
 */
export function editJson(text: string, value: object): string {
  const blank = !text.replace(/^\uFEFF/, '').trim()
  const whole = blank ? text.replace(/^\uFEFF?/, bom => `${bom}${BLANK_FILE}`) : text
  const layout: Layout = {
    eol: text.includes('\r\n') ? '\r\n' : '\n',
    unit: indentUnit(text),
    gap: /":\S/.test(text) ? '' : ' ',
  }
  const top = parseNode(whole, /^\uFEFF?\s*/.exec(whole)![0].length)
  const edited = rewritten(whole, top, value, layout, '')
  return whole.slice(0, top.start) + (edited === BLANK_FILE ? '' : edited) + whole.slice(top.end)
}

/**
 * Whether the value at this path was empty before we wrote into it. Nothing but a blank after its opening bracket
 * tells, which `editJson` leaves there.
 */
export function stoodEmpty(text: string, path: string[]): boolean {
  let node: Node | undefined = parseNode(text, /^\uFEFF?\s*/.exec(text)![0].length)
  for (const key of path) node = node?.items?.findLast(item => item.key === key)?.value
  const first = node?.items?.[0]
  return first !== undefined && text.startsWith(STOOD_EMPTY, node!.start + 1)
}

const STOOD_EMPTY = ' '
/** The value that a blank file is taken for, and by which it is known again. */
const BLANK_FILE = '{   }'

type Layout = { eol: string; unit: string; gap: string }
type Node = { start: number; end: number; items?: Item[] }
/** A member of an object, from its key on, or an element of a list. */
type Item = { start: number; key?: string; value: Node }

/** An indent of undefined stands for a value whose surroundings are on one line. */
type Indent = string | undefined

function rewritten(text: string, node: Node, value: unknown, layout: Layout, indent: Indent): string {
  const source = text.slice(node.start, node.end)
  if (says(source, value)) return source
  const isList = source.startsWith('[')
  if (!node.items || typeof value !== 'object' || value === null || Array.isArray(value) !== isList)
    return fresh(value, layout, indent)
  const edited = withItems(text, node, node.items, value, layout, indent)
  // Members that changed places are beyond a small change.
  return says(edited, value) ? edited : fresh(value, layout, indent)
}

function says(text: string, value: unknown): boolean {
  return JSON.stringify(JSON.parse(text)) === JSON.stringify(value)
}

function withItems(text: string, node: Node, items: Item[], value: object, layout: Layout, indent: Indent): string {
  const isList = Array.isArray(value)
  const top = !text.slice(0, node.start).trim()
  const inner = innerIndent(text, node, layout, indent)
  const pieces = isList
    ? listPieces(text, items, value, layout, inner)
    : memberPieces(text, items, value as Record<string, unknown>, layout, inner)
  const lead = text.slice(node.start + 1, items[0]?.start ?? node.end - 1)
  const tail = items.length ? text.slice(items.at(-1)!.value.end, node.end - 1) : ''
  const [open, close] = isList ? '[]' : '{}'
  if (!pieces.length) return open + emptied(lead, top) + close
  if (!items.length) {
    const mark = top ? '' : STOOD_EMPTY
    const [before, after] = inner === undefined ? ['', ''] : [layout.eol + inner, layout.eol + indent]
    return open + mark + lead + before + joined(pieces, layout, inner) + after + close
  }
  return open + lead + joined(pieces, layout, inner) + tail + close
}

/** The text of an item, with what stood between it and the one before it. */
type Piece = { text: string; before?: string }

function memberPieces(
  text: string,
  items: Item[],
  value: Record<string, unknown>,
  layout: Layout,
  inner: Indent,
): Piece[] {
  const members = new Map(Object.entries(value))
  // Of two with one name the last counts; the value says nothing of the other, which stays as it is.
  const counts = new Map(items.map(({ key, value }) => [key, value]))
  const kept = items.flatMap((item, at) => {
    if (!members.has(item.key!)) return []
    const key = text.slice(item.start, item.value.start)
    const member =
      counts.get(item.key) === item.value
        ? rewritten(text, item.value, members.get(item.key!), layout, inner)
        : text.slice(item.value.start, item.value.end)
    return [{ text: key + member, ...gapBefore(text, items, at) }]
  })
  const known = new Set(items.map(item => item.key))
  const added = [...members].filter(([key]) => !known.has(key))
  const colon = `:${inner === undefined ? layout.gap : ' '}`
  return [
    ...kept,
    ...added.map(([key, member]) => ({ text: JSON.stringify(key) + colon + fresh(member, layout, inner) })),
  ]
}

function listPieces(text: string, items: Item[], value: unknown[], layout: Layout, inner: Indent): Piece[] {
  const old = items.map(item => JSON.stringify(JSON.parse(text.slice(item.value.start, item.value.end))))
  const now = value.map(element => JSON.stringify(element))
  let first = 0
  while (first < old.length && first < now.length && old[first] === now[first]) first++
  let last = 0
  while (last < old.length - first && last < now.length - first && old.at(-1 - last) === now.at(-1 - last)) last++
  const piece = (at: number, element: unknown) => ({
    text: rewritten(text, items[at]!.value, element, layout, inner),
    ...gapBefore(text, items, at),
  })
  return value.map((element, at) => {
    if (at >= value.length - last) return piece(at - value.length + old.length, element)
    return at < old.length - last ? piece(at, element) : { text: fresh(element, layout, inner) }
  })
}

function gapBefore(text: string, items: Item[], at: number): Pick<Piece, 'before'> {
  return at ? { before: text.slice(items[at - 1]!.value.end, items[at]!.start) } : {}
}

function joined(pieces: Piece[], layout: Layout, inner: Indent): string {
  const usual = `,${inner === undefined ? layout.gap : layout.eol + inner}`
  return pieces.map((piece, at) => (at ? (piece.before ?? usual) : '') + piece.text).join('')
}

/** What stands between the brackets once the last item is gone: what stood there before the first one came. */
function emptied(lead: string, top: boolean): string {
  const before = lead.replace(/\r?\n[ \t]*$/, '')
  return top || !before.startsWith(STOOD_EMPTY) ? before : before.slice(STOOD_EMPTY.length)
}

/** How deep the items of this value stand; undefined when they stand on one line. */
function innerIndent(text: string, node: Node, layout: Layout, indent: Indent): Indent {
  const last = node.items?.at(-1)
  if (!last) return indent === undefined ? undefined : indent + layout.unit
  const before = text.slice(node.items!.at(-2)?.value.end ?? node.start + 1, last.start)
  return /\n([ \t]*)$/.exec(before)?.[1]
}

function fresh(value: unknown, layout: Layout, indent: Indent): string {
  if (indent === undefined) return JSON.stringify(value)
  return JSON.stringify(value, null, layout.unit).replaceAll('\n', layout.eol + indent)
}

function indentUnit(text: string): string {
  const first = /\n([ \t]+)\S/.exec(text)?.[1] ?? '  '
  return first.startsWith('\t') ? '\t' : first
}

/** Where everything stands in a text that is known to be JSON. */
function parseNode(text: string, from: number): Node {
  let at = from
  const skipBlanks = () => {
    while (/\s/.test(text[at] ?? '')) at++
  }
  const skipText = () => {
    for (at++; text[at] !== '"'; at++) if (text[at] === '\\') at++
    at++
  }
  const node = (): Node => {
    const start = at
    if (text[at] === '"') skipText()
    else if (text[at] === '{' || text[at] === '[') return { start, items: items(text[at] === '{'), end: at }
    else while (/[\w.+-]/.test(text[at] ?? '')) at++
    return { start, end: at }
  }
  const items = (keyed: boolean): Item[] => {
    const found: Item[] = []
    at++
    for (skipBlanks(); text[at] !== '}' && text[at] !== ']'; skipBlanks()) {
      if (text[at] === ',') at++
      skipBlanks()
      const start = at
      if (!keyed) {
        found.push({ start, value: node() })
        continue
      }
      skipText()
      const key: string = JSON.parse(text.slice(start, at))
      skipBlanks()
      at++
      skipBlanks()
      found.push({ start, key, value: node() })
    }
    at++
    return found
  }
  return node()
}
