/** One line of the engine's JSON output. */
export type KelmJsonLine = { tagName: string; data?: unknown }

/** The data of every record of one kind, in the order of the output. Lines of other kinds are passed over. */
export function kelmRows<T = Record<string, unknown>>(out: string, tagName: string): T[] {
  const rows: T[] = []
  for (const text of out.split('\n')) {
    if (!text.startsWith('{') || !text.includes(tagName)) continue
    const line = jsonLine(text)
    if (line?.tagName === tagName && line.data) rows.push(line.data as T)
  }
  return rows
}

/** What an output says beside its records. */
export function besideRows(out: string): string {
  return out.replace(/\{"tagName"[^\n]*/g, '').trim()
}

/** A line as a record, or nothing when it is plain output. */
export function jsonLine(text: string): KelmJsonLine | undefined {
  try {
    const line = JSON.parse(text) as KelmJsonLine | null
    return typeof line === 'object' && typeof line?.tagName === 'string' ? line : undefined
  } catch {
    return undefined
  }
}
