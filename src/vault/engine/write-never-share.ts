import { join } from 'node:path'
import { lockEssentials } from '../never-share/lock-block.ts'
import { fromAbove } from './from-above.ts'
import type { KelmResult } from './kelm-result.ts'
import { DOT } from './vault-paths.ts'
import { FILTERING_VERBS, verbOf } from './verbs.ts'

/** What takes files into a save. */
const SAVING_VERBS = new Set(['stage', 'commit'])

/** Writes a copy's never-share essentials before a run that heeds them; answers why the run may not be made. */
export async function essentialsRefusal(root: string, args: readonly string[]): Promise<KelmResult | undefined> {
  const { verb } = verbOf(args)
  if (!FILTERING_VERBS.has(verb)) return undefined
  try {
    const unread = await fromAbove().needNeverShare(root)
    if (unread && SAVING_VERBS.has(verb)) {
      return {
        ok: false,
        out: `the project's never-share list, which this copy's view leaves out, could not be read: ${unread}`,
      }
    }
    await lockEssentials(root)
    return undefined
  } catch (error) {
    const why = String(error instanceof Error ? error.message : error).slice(0, 200)
    const file = join(root, DOT, 'ignore')
    return { ok: false, out: `the never-share essentials could not be written to ${file}: ${why}` }
  }
}
