export type SwapOptions = { to?: string; beside?: boolean; all?: boolean }

export type SwapAnswer =
  | { ok: true; here: string; beside?: string; besides?: string[]; original?: string | null }
  | { ok: false; error: string; code?: string }

/** Shows another version of a clashing file here, puts the kept one back, or lays copies beside it. */
export async function swapSuperposition(root: string, path: string, options: SwapOptions = {}): Promise<SwapAnswer> {
  throw new Error(`not built: ${root} ${path} ${options.to}`)
}

/** After a sync that left someone else's version at a path, the person's own is shown here again. */
export async function swapOwnAfterTransfer(root: string): Promise<string[]> {
  throw new Error(`not built: ${root}`)
}
