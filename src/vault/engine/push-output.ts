const UNITS = { bytes: 1, KiB: 1024, MiB: 1024 ** 2, GiB: 1024 ** 3 }
const PUSHED = /Pushed (\d+) fragment\(s\)(?:, (\d+(?:\.\d+)?) (bytes|KiB|MiB|GiB))?/g

/** What a push sent, summed over its output. */
export function pushedTotals(output: string): { fragments: number; bytes: number } {
  const sent = { fragments: 0, bytes: 0 }
  for (const [, fragments, size, unit] of output.matchAll(PUSHED)) {
    sent.fragments += Number(fragments)
    if (size) sent.bytes += Math.round(Number(size) * UNITS[unit as keyof typeof UNITS])
  }
  return sent
}

/** The save that a push brought to the vault. */
export function pushedSave(output: string): string | null {
  return /Pushed revision \d+ -> ([0-9a-f]{64})/i.exec(output)?.[1]?.toLowerCase() ?? null
}

/** How many saves the vault lacked; nothing when the engine did not say. */
export function savesAhead(output: string): number | undefined {
  const ahead = /(\d+) revision\(s\) ahead of remote/i.exec(output)?.[1]
  return ahead === undefined ? undefined : Number(ahead)
}

/** How far a push is; the sizes are the engine's texts, such as "1.50 MiB". */
export type SentSoFar = { complete: number; count: number; bytesDone: string; bytesTotal: string }

/** The progress that a line of a push's output tells. */
export function sentSoFar(line: string): SentSoFar | undefined {
  const [, complete, count, bytesDone, bytesTotal] =
    /\[Debug\] Push (\d+)\/(\d+) fragment\(s\), (.+?)\/(.+?)\s*$/.exec(line) ?? []
  if (!bytesDone || !bytesTotal) return undefined
  return { complete: Number(complete), count: Number(count), bytesDone, bytesTotal }
}

/** The same, and the beginning and the end of it. */
export function pushedSoFar(line: string): Partial<SentSoFar> | undefined {
  const begun = /^Pushing (\d+) fragment/.exec(line)?.[1]
  if (begun) return { complete: 0, count: Number(begun) }
  const ended = /^Pushed (\d+) fragment/.exec(line)?.[1]
  return ended ? { complete: Number(ended), count: Number(ended) } : sentSoFar(line)
}

/** The actions that must pass before main takes a refused push. */
export function requiredActionsIn(output: string): string | undefined {
  const actions = /main takes a save only once its required actions have passed: ([^\n]*)/i.exec(output)?.[1]
  return actions
    ?.trim()
    .replace(/\.$/, '')
    .replace(/ \(save [0-9a-f]+\)$/i, '')
}

/** What a refused push would have brought back of what was erased, as far as it is named, and the refusal itself. */
export function broughtBackIn(output: string): { paths: string[]; words: string } | undefined {
  const found = /this save brings back ([^\n]*?), erased from history[^\n]*/i.exec(output)
  if (!found) return undefined
  const what = found[1] ?? ''
  return { paths: what.startsWith('content') ? [] : what.split(', '), words: found[0].trimEnd() }
}
