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

export function asFields(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {}
}

/** A text that says something, or undefined. */
export function words(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}
