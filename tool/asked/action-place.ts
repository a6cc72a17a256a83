import { isId } from '../../src/base/ids.ts'
import type { AskedPlace } from '../../src/vault/actions/runner-place.ts'
import { refuseCall } from '../answers/answer.ts'
import { inProject } from './project-named.ts'

/**
 * Does a command's work on what runners and secrets belong to: a team, or the project that the words name. A machine
 * that only runs a project's actions may have no copy of it, so its repository id names it too.
 */
export async function atPlace(
  words: string[],
  team: string | undefined,
  work: (place: AskedPlace) => Promise<void>,
): Promise<void> {
  if (team !== undefined) {
    if (words.length > 0) refuseCall('a team or a project?')
    else await work({ team })
  } else await inActionProject(words, project => work({ project }))
}

/** The same for what only projects have; a project is given by its folder, or by its repository id. */
export async function inActionProject(words: string[], work: (project: string) => Promise<void>): Promise<void> {
  if (words.length === 1 && isId(words[0])) await work(words[0])
  else await inProject(words, ({ root }) => work(root))
}

type CutWords = { place: string[]; verb: string | undefined; rest: string[] }

/** Cuts a command's words at its verb, which may have the project before it. */
export function cutAtVerb(words: readonly string[], verbs: readonly string[]): CutWords {
  const at = words.findIndex((word, index) => index < 2 && verbs.includes(word))
  if (at < 0) return { place: [...words], verb: undefined, rest: [] }
  return { place: words.slice(0, at), verb: words[at], rest: words.slice(at + 1) }
}
