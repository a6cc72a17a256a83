/** The status words of a save made here whose push did not go through. */
export async function pushFailDetail(root: string, out: string): Promise<string> {
  throw new Error(`not built: ${root} ${out}`)
}

/** How long to wait before the next push is tried, or null when trying again is no use. */
export function pushRetryAfter(tries: number, conflicted: boolean, refused: boolean): number | null {
  throw new Error(`not built: ${tries} ${conflicted} ${refused}`)
}
