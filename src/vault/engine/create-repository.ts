import { kelm } from './kelm.ts'
import { engineSaid } from './said.ts'
import { scrubKelm } from './scrub.ts'

/** Makes a folder a copy under an address, unless it is one already; answers why it could not. */
export async function createRepository(root: string, address: string): Promise<string | undefined> {
  const { ok, out } = await kelm(root, ['repository', 'create', address], { offline: true })
  return ok || engineSaid(out, 'already exists') ? undefined : scrubKelm(out).slice(0, 200)
}
