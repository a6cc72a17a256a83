import { isScalar, isSeq, Lexer, type LineCounter, type Node, Parser, type YAMLMap } from 'yaml'
import type { ActionProblem } from './action-types.ts'

/** One mapping's value, and the node at which a problem with it is told: a value left empty has none of its own. */
export type Value = { node: Node | null; at: Node | null }

/** What is said of a key that has no place where it stands. */
type UnknownKey = (key: string, where: string, allowed: readonly string[]) => string

/** Reads the values of a definition and gathers what is wrong with them, each at its line and column. */
export type YamlValues = ReturnType<typeof yamlValues>

export function yamlValues(lines: LineCounter, unknownKey: UnknownKey) {
  const problems: ActionProblem[] = []

  function problem(at: Node | null | undefined, message: string): void {
    const place = at?.range && lines.linePos(at.range[0])
    problems.push({ line: place?.line || 1, col: place?.col || 1, message })
  }

  /** The values of a mapping by their keys; a key it doesn't take is told and left out. */
  function keysOf(map: YAMLMap, where: string, allowed: readonly string[]): Map<string, Value> {
    const found = new Map<string, Value>()
    for (const pair of map.items) {
      const keyNode = pair.key as Node | null
      const key = keyText(keyNode)
      if (allowed.includes(key))
        found.set(key, { node: pair.value as Node | null, at: (pair.value ?? keyNode) as Node })
      else problem(keyNode ?? map, unknownKey(key, where, allowed))
    }
    return found
  }

  /** One line of text; a number counts as it is written. */
  function text1(value: Value | undefined, what: string): string | undefined {
    if (!value) return undefined
    const text = writtenText(value.node)
    if (text === undefined) problem(value.at, `${what} is one line of text`)
    return text
  }

  /** The items of a list, or the one item written in its place; nothing when there is no list. */
  function list(value: Value | undefined, what: string): ListItem[] | undefined {
    if (!value) return undefined
    const items = isSeq(value.node)
      ? (value.node.items as Node[])
      : isFilledScalar(value.node)
        ? [value.node]
        : undefined
    if (!items) {
      problem(value.at, `${what} is a list, written [a, b] or one item a line`)
      return undefined
    }
    const texts: ListItem[] = []
    for (const item of items) {
      const text = writtenText(item)?.trim()
      if (text === undefined) problem(item ?? value.at, `${what}: each item is one piece of text`)
      else texts.push({ text, at: item })
    }
    return texts
  }

  return { problems, problem, keysOf, text1, list }
}

type ListItem = { text: string; at: Node | null }

/** The text of a scalar as a person wrote it: 1.10 stays "1.10". */
export function scalarText(node: Node | null): string | undefined {
  if (!isScalar(node) || node.value === null || node.value === undefined) return undefined
  return typeof node.value === 'string' ? node.value : (node.source ?? String(node.value))
}

export function isNothing(node: Node | null): boolean {
  return node === null || (isScalar(node) && (node.value === null || node.value === undefined))
}

/** Nothing given, or "true": what a setting that takes no settings of its own may hold. */
export function isBareYes(node: Node | null): boolean {
  return isNothing(node) || (isScalar(node) && node.value === true)
}

function writtenText(node: Node | null): string | undefined {
  if (!isScalar(node) || (typeof node.value !== 'string' && typeof node.value !== 'number')) return undefined
  const text = scalarText(node)
  return text?.trim() ? text : undefined
}

function isFilledScalar(node: Node | null): boolean {
  return isScalar(node) && !isNothing(node) && node.value !== ''
}

function keyText(node: Node | null): string {
  return scalarText(node) ?? ''
}

/**
 * Whether a text nests its values deeper than this. Making a document of it takes a call within a call for every level,
 * and some hundreds of them can end the whole process, which nothing catches.
 */
export function isNestedDeeper(text: string, most: number): boolean {
  const parser = new Parser()
  for (const word of new Lexer().lex(text)) {
    for (const _ of parser.next(word)) {
      // What is complete is not needed here.
    }
    if (parser.stack.length > most) return true
  }
  return false
}
