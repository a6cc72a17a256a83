/** The vault's save of the copy's branch as the engine's online status reports it. */
export async function remoteRevision(root: string): Promise<string | null> {
  throw new Error(`not built: ${root}`)
}
