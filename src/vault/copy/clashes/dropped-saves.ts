import type { LaterSave } from './since-the-clash.ts'

/** What a choice would throw away: the later saves in a file, none when they are too far back to list. */
export type Drop = { path: string; by: string; saves: LaterSave[] }

/** The refusal that names what would be dropped, for the person to confirm. */
export function dropWords(drops: Drop[]): string {
  return `${drops.map(clauseOf).join('; ')}. Nothing changed: say it again to go ahead (quarn resolve ... --yes; the MCP's yes), or keep the file as it is now (file)`
}

const NAMED = 5

function clauseOf({ path, by, saves }: Drop): string {
  const kept = `keeping ${by}'s version of ${path} drops what`
  if (saves.length === 0) return `${kept} was saved in it since the clash`
  const count = saves.length === 1 ? 'a later save' : `${saves.length} later saves`
  const named = saves.slice(0, NAMED).map(saveWords)
  const more = saves.length > NAMED ? `, and ${saves.length - NAMED} more` : ''
  return `${kept} ${count} changed in it: ${named.join(', ')}${more}`
}

function saveWords({ number, message, by }: LaterSave): string {
  return `#${number} "${message.slice(0, 60)}"${by ? ` by ${by}` : ''}`
}
