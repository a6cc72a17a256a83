/** The account's own sentence when it may not push now. Never throws. */
export async function wallRefusal(root: string): Promise<string | null> {
  throw new Error(`not built: ${root}`)
}

/** The refusal that a failed push's output shows: another free account here, or the account's allowance. */
export async function pushFailedAtWall(out: string, root: string): Promise<string | null> {
  throw new Error(`not built: ${out} ${root}`)
}
