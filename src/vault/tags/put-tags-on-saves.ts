import { LIFETIMES, parseDuration } from '../../base/duration.ts'
import { isHash } from '../../base/ids.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { tagSession } from '../../install/detected-agent.ts'
import { getHistoryWindowQuiet } from '../history/history-window.ts'
import { saveAt } from '../history/save-at.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { agentNow } from './put-tags-on-files.ts'
import { setTags } from './tag-call.ts'
import { tagIO } from './tag-link.ts'

/** How far back a save is found by the beginning of its id. */
const NAMED_WINDOW = 2000

type SaveTagOptions = { parents?: string[]; expires?: number | string; person?: boolean }
type SavesTagged = { ok: true; changed: number; tagged: string[]; missing: string[]; queued?: true }

/** Puts words on saves, named by number or id, and takes words off them. */
export async function projectSaveTags(
  folder: string,
  saves: readonly (string | number)[],
  add: string[],
  remove: string[],
  { parents = [], expires, person }: SaveTagOptions = {},
): Promise<SavesTagged | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const { sigs, unknown } = await savesNamed(project.root, saves)
  if (unknown.length > 0) {
    return refused(`no save ${unknown.join(', ')} on this copy's branch (a number from \`quarn log\`, or a save's id)`)
  }
  const expiresIn = typeof expires === 'string' ? parseDuration(expires) : expires
  if (expiresIn === null) {
    return refused(`"${expires}" is not a time a tag can last: a duration ${LIFETIMES}`)
  }
  const answer = await setTags(tagIO(project.root, project.id), [], add, remove, null, {
    parents,
    saves: sigs,
    ...(expiresIn !== undefined && { expiresIn }),
    ...(!person && tagSession() && { agent: agentNow() }),
  })
  if (!answer.ok) return answer
  const missing = missingSaves(answer.missing)
  const tagged = sigs.filter(save => !missing.includes(save))
  return { ok: true, changed: answer.changed, tagged, missing, ...(answer.queued && { queued: true }) }
}

/** The saves among what the vault did not know. */
export function missingSaves(missing: string[]): string[] {
  return missing.map(text => text.replace(/^save:/, ''))
}

/** The ids of saves that people named: by number, by id or by the beginning of an id. */
export async function savesNamed(
  root: string,
  names: readonly (string | number)[],
): Promise<{ sigs: string[]; unknown: string[] }> {
  const sigs = new Set<string>()
  const unknown: string[] = []
  let newest: Promise<string[]> | undefined
  for (const name of names.map(String)) {
    const asked = name.trim().toLowerCase().replace(/^v/, '')
    let found: string | undefined
    if (/^\d+$/.test(asked)) found = (await saveAt(root, Number(asked)))?.signature
    else if (isHash(asked)) found = (await saveAt(root, asked))?.signature
    else if (/^[0-9a-f]{8,}$/.test(asked)) {
      newest ??= getHistoryWindowQuiet(root, 'current', NAMED_WINDOW).then(({ rows }) =>
        rows.map(({ signature }) => signature.toLowerCase()),
      )
      found = (await newest).find(id => id.startsWith(asked))
    }
    if (found) sigs.add(found.toLowerCase())
    else unknown.push(name)
  }
  return { sigs: [...sigs], unknown }
}
