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
