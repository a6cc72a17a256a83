import { kelm } from '../../engine/kelm.ts'

/** The vault's save of the copy's branch as the engine's online status reports it. */
export async function remoteRevision(root: string): Promise<string | null> {
  const run = await kelm(root, ['status'])
  return /^Remote revision\s+\d+\s*->\s*([0-9a-f]{8,})/im.exec(run.out)?.[1]?.toLowerCase() ?? null
}
