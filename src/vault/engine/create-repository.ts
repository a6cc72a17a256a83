import { kelm } from './kelm.ts'
import { scrubKelm } from './scrub.ts'
import { told } from './told.ts'

const WORDS = {
  exists: /already exist/i,
  signedOut: /authentication credentials|authorization header|not authorized|unauthenticated/i,
}

/** Makes a folder a copy under an address, unless it is one already; answers why it could not. */
export async function createRepository(root: string, address: string): Promise<string | undefined> {
  const { ok, out } = await kelm(root, ['repository', 'create', address], { offline: true })
  return ok || WORDS.exists.test(out) ? undefined : scrubKelm(out).slice(0, 200)
}

/** Has the vault make a repository under an address; the folder is any that is no project. */
export async function createVaultRepository(folder: string, address: string, id: string) {
  const run = await kelm(folder, ['repository', 'create', address, '--id', id])
  return { ...run, ...told(run.out, WORDS) }
}
