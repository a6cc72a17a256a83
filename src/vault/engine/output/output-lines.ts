import { type LineCutter, lineCutter } from '../../../base/line-cutter.ts'

/** The last line that is output and no progress. */
export function lastOutputLine(out: string, most: number): string | undefined {
  return outputLines(out).at(-1)?.slice(0, most)
}

/** The lines that say something and are no progress. */
export function outputLines(out: string): string[] {
  const lines = out.split('\n').map(line => line.trim())
  return lines.filter(line => line !== '' && !line.startsWith('[Debug]'))
}

const KEPT = 60

/** The last lines of a long run; its progress lines count only for the real output in them. */
type LineTail = { add(line: string): void; has(pattern: RegExp): boolean; text(): string }

export function lineTail(): LineTail {
  const lines: string[] = []
  return {
    add(line) {
      const progress = line.startsWith('[Debug]')
      const kept = progress ? realOutput(line) : line
      if (progress && kept === '') return
      lines.push(kept)
      if (lines.length > KEPT) lines.shift()
    },
    has: pattern => lines.some(line => pattern.test(line)),
    text: () => lines.join('\n'),
  }
}

const UNITS: Record<string, number> = { bytes: 1, KiB: 1024, MiB: 1024 ** 2, GiB: 1024 ** 3 }

/** The bytes of a size as the engine writes it, such as "1.50 MiB". */
export function bytesIn(size: string): number {
  const [amount, unit = ''] = size.split(' ')
  return Math.round(Number(amount) * (UNITS[unit] ?? 1))
}

const SIZE = String.raw`\d+(?:\.\d{2})? (?:bytes|KiB|MiB|GiB)`
const SYNCING = String.raw`\[Debug\] Syncing \d+/\d+ files(?:, ${SIZE}/${SIZE})?(?:, \d+/\d+ deleted)?(?:, \d+ merged)?(?:, \d+ conflicted)?`
const PUSHING = String.raw`\[Debug\] Push \d+/\d+ fragment\(s\)(?:, ${SIZE}/${SIZE})?`
const PROGRESS = new RegExp(`^(?:${SYNCING}|${PUSHING})`)

/** What a progress line says besides its progress: the engine may put real output right behind it, on the same line. */
export function realOutput(line: string): string {
  let rest = line
  while (PROGRESS.test(rest)) rest = rest.replace(PROGRESS, '')
  return rest.startsWith('[Debug]') ? '' : rest
}

/**
 * Cuts a program's error output into lines. They come through a pipe of their own, which may be read before the output
 * that was written ahead of them, so they are handed on one turn of the event loop later.
 */
export function errorLineCutter(onLine: (line: string) => void): LineCutter {
  const held: string[] = []
  const cutter = lineCutter(line => void held.push(line))
  const handOn = (): void => {
    for (const line of held.splice(0)) onLine(line)
  }
  return {
    push(chunk) {
      cutter.push(chunk)
      setImmediate(handOn)
    },
    end() {
      cutter.end()
      handOn()
    },
  }
}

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
