import { copyStatus } from '../../engine/copy-status.ts'

/** The vault's save of the copy's branch as the engine's online status reports it. */
export async function remoteRevision(root: string): Promise<string | null> {
  return (await copyStatus(root, { offline: false })).vault ?? null
}
