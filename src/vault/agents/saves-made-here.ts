import { asFields, words } from '../../base/json-of.ts'
import { commitIdentity, isMineAuthor, myAddresses } from '../../install/author.ts'
import { AI_KEYS } from '../../install/detected-agent.ts'
import { savesHeld } from '../history/saves-here.ts'
import type { SinceSave } from '../team/since.ts'

/**
 * Which of these saves this copy made itself, by their ids: they are no news to whoever works in it. A save that names
 * an agent's session is only that session's own.
 */
export async function savesMadeHere(root: string, saves: SinceSave[]): Promise<Set<string>> {
  const mine = saves.filter(save => !sessionOfSave(save) && isMineAuthor(save.by, commitIdentity(), myAddresses()))
  if (mine.length === 0) return new Set()
  return savesHeld(
    root,
    mine.map(({ signature }) => signature),
  ).catch(() => new Set<string>())
}

/** The agent's session that made a save. */
export function sessionOfSave({ ai }: Pick<SinceSave, 'ai'>): string | undefined {
  const record = asFields(ai)
  return words(record[AI_KEYS.session]) ?? words(record.session)
}
