import { type Document, isMap, isScalar, type Pair, parse, parseDocument, stringify, type YAMLMap } from 'yaml'
import { isRecord } from '../../base/json-of.ts'
import type { JsonRecord } from './json-file.ts'

/** A YAML file read for the places of its nodes; the file itself is only ever changed as text. */
type YamlTop = { map?: YAMLMap; fault?: undefined } | { fault: 'unreadable' | 'not a mapping'; message: string }

export function readYaml(text: string): YamlTop {
  const document: Document = parseDocument(text)
  const error = document.errors[0]
  if (error) return { fault: 'unreadable', message: error.message.split('\n')[0]!.replace(/:$/, '') }
  const top = document.contents
  if (isMap(top)) return { map: top }
  return isEmpty(top) ? {} : { fault: 'not a mapping', message: '' }
}

/** What a YAML file says, if that is a mapping. Throws when it does not read. */
export function yamlValue(text: string): JsonRecord {
  // Tags of other programs are none of our business.
  const value: unknown = parse(text, { logLevel: 'error' })
  return isRecord(value) ? value : {}
}

/** The member of a mapping under this key. */
export function pairOf(map: YAMLMap | undefined, key: string): Pair | undefined {
  return map?.items.find(pair => isScalar(pair.key) && pair.key.value === key)
}

/** A value that is not there, or says only null. */
export function isEmpty(node: unknown, textToo = false): boolean {
  return !node || (isScalar(node) && (node.value === null || (textToo && node.value === '')))
}

/** The range of a node in the text, from its first character to the end of its value. */
export function rangeOf(node: unknown): [number, number] {
  const range = (node as { range?: [number, number, number] | null } | null)?.range
  return range ? [range[0], range[1]] : [0, 0]
}

/** How far from the start of its line a node begins. */
export function columnOf(text: string, node: unknown): number {
  const [start] = rangeOf(node)
  return start - lineStart(text, start)
}

export function lineStart(text: string, at: number): number {
  return text.lastIndexOf('\n', at - 1) + 1
}

/** Behind the line feed of the line that holds this place, or the end of the text. */
function lineEnd(text: string, at: number): number {
  const feed = text.indexOf('\n', at)
  return feed < 0 ? text.length : feed + 1
}

/** The last line that a node fills: blanks and line ends behind its value are not its own. */
export function lastLineEnd(text: string, node: unknown): number {
  const [start, end] = rangeOf(node)
  let last = Math.max(start, end - 1)
  while (last > start && /\s/.test(text[last] ?? ' ')) last--
  return lineEnd(text, last)
}

export function eolOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n'
}

/** A mapping or list as lines that stand so far from the left. */
export function yamlLines(value: object, indent: number, eol: string): string {
  const yaml = stringify(value, { lineWidth: 0, defaultStringType: 'QUOTE_DOUBLE', defaultKeyType: 'PLAIN' })
  return yaml
    .trimEnd()
    .split('\n')
    .map(line => ' '.repeat(indent) + line + eol)
    .join('')
}

/** Puts lines below a key whose value is empty. */
export function putBelow(text: string, pair: Pair, lines: string): string {
  const open = openKey(ended(text), pair)
  return insert(open, lineEnd(open, rangeOf(pair.key)[0]), lines)
}

/** Puts lines behind those that a node fills, or else at the end. */
export function putBehind(text: string, node: unknown, lines: string): string {
  const whole = ended(text)
  return insert(whole, node ? lastLineEnd(whole, node) : whole.length, lines)
}

function insert(text: string, at: number, lines: string): string {
  return text.slice(0, at) + lines + text.slice(at)
}

function ended(text: string): string {
  return text && !text.endsWith('\n') ? text + eolOf(text) : text
}

/**
 * Makes room below a key whose value is empty. A word for null goes, and blanks as many as its letters stay; behind a
 * key without a word come some more. By them `closeKey` knows what stood there.
 */
function openKey(text: string, pair: Pair): string {
  const colon = text.indexOf(':', rangeOf(pair.key)[1])
  const [start, end] = pair.value ? rangeOf(pair.value) : [colon + 1, colon + 1]
  if (end > start) return text.slice(0, start) + ' '.repeat(end - start) + text.slice(end)
  // A line that says more stays in any case.
  if (text.slice(colon + 1, lineEnd(text, colon)).trim()) return text
  return text.slice(0, colon + 1) + STOOD_BARE + text.slice(colon + 1)
}

/** More blanks than a blank and the longest word for null leave. */
const STOOD_BARE = ' '.repeat(6)
const STOOD = new Map([
  [' '.repeat(2), ' ~'],
  [' '.repeat(5), ' null'],
])
const BARE_KEY = /^(\s*(?:"[^"]*"|'[^']*'|[^#\s:]+)[ \t]*:)([ \t]*)(\r?\n?)$/

/** Takes away the line of a key below which nothing is left, unless it stood there before us or says more. */
export function closeKey(text: string, pair: Pair): string {
  const start = lineStart(text, rangeOf(pair.key)[0])
  const end = lineEnd(text, start)
  const [, key, blanks, eol] = BARE_KEY.exec(text.slice(start, end)) ?? []
  if (key === undefined || blanks === undefined) return text
  const stood = blanks.startsWith(STOOD_BARE) ? blanks.slice(STOOD_BARE.length) : STOOD.get(blanks)
  return text.slice(0, start) + (stood === undefined ? '' : key + stood + eol) + text.slice(end)
}

/** The changed text, ending without a line end when the old one did. */
export function endingAs(old: string, text: string): string {
  return old && !old.endsWith('\n') ? text.replace(/\r?\n$/, '') : text
}
