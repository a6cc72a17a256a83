export type VerdictWait = {
  verdict: 'merged' | 'superposed' | 'waiting'
  head?: string
  paths?: string[]
  waitedMs: number
}

/** Waits until the vault tells what became of an accepted push. */
export async function waitForVerdict(
  root: string,
  save: string,
  waitMs = 600_000,
  signal?: AbortSignal,
): Promise<VerdictWait> {
  throw new Error(`not built: ${root} ${save} ${waitMs} ${signal}`)
}
