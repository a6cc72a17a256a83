/** Before an operation moves a copy's history: waits for the copy's own push to land. */
export async function awaitOurPush(root: string): Promise<void> {
  throw new Error(`not built: ${root}`)
}
