import { CLOUD_SILENT, TOKEN_UNANSWERED } from '../cloud/no-cloud-words.ts'
import { kelm } from './kelm.ts'
import { cutKelm, scrubKelm } from './output/error-words.ts'

const EXISTS = /already exist/i
const SIGNED_OUT = /authentication credentials|authorization header|not authorized|unauthenticated/i

/** Makes a folder a copy under an address, unless it is one already; answers why it could not. */
export async function createRepository(root: string, address: string): Promise<string | undefined> {
  const { ok, out } = await kelm(root, ['repository', 'create', address], { offline: true })
  return ok || EXISTS.test(out) ? undefined : scrubKelm(out).slice(0, 200)
}

/** Has the vault make a repository under an address. The folder is any that is no project. */
export async function createOnVault(
  folder: string,
  address: string,
  id: string,
): Promise<{ ok: true } | { ok: false; exists: boolean; error: string }> {
  const { ok, out } = await kelm(folder, ['repository', 'create', address, '--id', id])
  return ok ? { ok } : { ok, exists: EXISTS.test(out), error: refusalOf(out) }
}

function refusalOf(out: string): string {
  if (out.includes(TOKEN_UNANSWERED)) return CLOUD_SILENT
  if (SIGNED_OUT.test(out)) return "sign in to publish: this creates the project's repository in the cloud"
  const lines = out.trim().split('\n')
  return cutKelm(lines.find(line => line.includes('[Error]')) ?? lines[0] ?? '', 0, 600)
}
