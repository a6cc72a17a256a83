/** What a push sent, summed over its output. */
export function pushedTotals(_output: string): { fragments: number; bytes: number } {
  throw new Error('not built')
}
