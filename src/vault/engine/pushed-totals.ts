/**
 * Sums the fragments and bytes of each "Pushed" report in a push's output; a report without a size
 * adds only fragments.
 */
const UNITS = { bytes: 1, KiB: 1024, MiB: 1024 ** 2, GiB: 1024 ** 3 }
const PUSHED = /Pushed (\d+) fragment\(s\)(?:, (\d+(?:\.\d+)?) (bytes|KiB|MiB|GiB))?/g

/** What a push sent, summed over its output. */
export function pushedTotals(output: string): { fragments: number; bytes: number } {
  const sent = { fragments: 0, bytes: 0 }
  for (const [, fragments, size, unit] of output.matchAll(PUSHED)) {
    sent.fragments += Number(fragments)
    // "1.5 KiB" adds 1536; rounding keeps the sum in whole bytes.
    if (size) sent.bytes += Math.round(Number(size) * UNITS[unit as keyof typeof UNITS])
  }
  return sent
}
