/** A text's JSON value, or null when it is none. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** The same as a record: an empty one for anything that is no object. */
export function fieldsOf(text: string): Record<string, unknown> {
  return asFields(jsonOf(text))
}

/** A member of a record whose text was cut short somewhere behind the member's beginning; a text may have lost its end. */
export function memberLeft(json: string, name: string): unknown {
  const member = new RegExp(`"${name}":("(?:[^"\\\\]|\\\\.)*"?|\\[[^\\]]*\\]|\\{[^}]*\\})`)
  const [, value = ''] = member.exec(json) ?? []
  return jsonOf(value) ?? jsonOf(`${value}"`)
}

export function asFields(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

/** The value as a list: an empty one for anything else. */
export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The texts of a list. Whatever else another program put among them is left out. */
export function textsIn(list: unknown): string[] {
  return asList(list).filter(item => typeof item === 'string')
}

/** Whether a value is an object with members of its own names: no list, and not null. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The records of a list that have these texts. Others that another program sent among them are left out. */
export function recordsWith<Item extends object>(list: unknown, ...texts: (keyof Item & string)[]): Item[] {
  const isWhole = (one: unknown) => isRecord(one) && texts.every(name => typeof one[name] === 'string')
  return Array.isArray(list) ? (list.filter(isWhole) as Item[]) : []
}

/** A text that says something, or undefined. */
export function words(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

/** The value as a text: an empty one for anything else. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
