import { saveAt } from '../../history/save-at.ts'
import type { LaterSave } from './since-clash.ts'

const NAMED = 5

/** What a choice would throw away: the later saves in a file, none when they are too far back to list. */
export type Drop = { path: string; by: string; saves: LaterSave[] }

/** The refusal that names what would be dropped, for the person to confirm. */
export async function dropWords(root: string, drops: Drop[]): Promise<string> {
  const clauses = await Promise.all(drops.map(drop => clauseOf(root, drop)))
  return `${clauses.join('; ')}. Nothing changed: say it again to go ahead (quarn resolve ... --yes; the MCP's yes), or keep the file as it is now (file)`
}

async function clauseOf(root: string, { path, by, saves }: Drop): Promise<string> {
  const kept = `keeping ${by}'s version of ${path} drops what`
  if (saves.length === 0) return `${kept} was saved in it since the clash`
  const count = saves.length === 1 ? 'a later save' : `${saves.length} later saves`
  const named = await Promise.all(saves.slice(0, NAMED).map(save => saveWords(root, save)))
  const more = saves.length > NAMED ? `, and ${saves.length - NAMED} more` : ''
  return `${kept} ${count} changed in it: ${named.join(', ')}${more}`
}

async function saveWords(root: string, { number, signature, message, by }: LaterSave): Promise<string> {
  const row = by ? null : await saveAt(root, signature, { localOnly: true }).catch(() => null)
  const author = by || row?.author?.replace(/<.*/s, '').trim()
  return `#${number} "${message.slice(0, 60)}"${author ? ` by ${author}` : ''}`
}
