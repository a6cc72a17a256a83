import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { identity } from '../install/install-identity.ts'
import { getVornideExePath } from './service/service-control.ts'
import { surroundings } from './service/surroundings.ts'

const BENCH_PROBE = 'velloran'
const LIMIT_MS = 8000

/** The median ms of a search by name and in texts; null where none was measured. */
type Times = { name: number | null; text: number | null }
type AccessBench = { global: Times; scoped: Times }

/** How long the command-line tool needs for a search, over the whole machine and in one folder. */
export async function benchAccessMethods(): Promise<AccessBench> {
  const engine = getVornideExePath()
  const quarn = engine && join(dirname(engine), 'quarn.exe')
  const measure = async (verb: string, scope: string[] = []) => {
    if (!quarn || !existsSync(quarn)) return null
    const args = [verb, BENCH_PROBE, '--limit', '1', '--bench', '15', '--stats', ...scope]
    const { out, errors } = await surroundings().run({ program: quarn, args }, LIMIT_MS)
    const median = /per-query wall\s*:\s*median\s+(\d+(?:\.\d+)?)/i.exec(out + errors)
    return median ? Number(median[1]) : null
  }
  // One after the other, or they would slow each other down.
  const global = { name: await measure('quarnNames'), text: await measure('quarnText') }
  const scope = ['--scope', identity().engineData]
  return { global, scoped: { name: await measure('quarnNames', scope), text: await measure('quarnText', scope) } }
}
