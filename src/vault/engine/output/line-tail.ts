import { realOutput } from './real-output.ts'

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
