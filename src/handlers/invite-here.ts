import { isMailAddress } from '../base/mail-address.ts'
import { plainLine } from '../base/plain-text.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { Person } from '../channels/person.ts'
import { askLocalCloud, localAddresses } from '../install/local-cloud-address.ts'
import { authOrigin } from '../vault/cloud/origins.ts'
import { repoIdOf } from '../vault/index.ts'
import { allows } from './allows.ts'

/**
 * Lets somebody into the cloud that runs on this computer, and answers the lines by which they get there. These hold a key of
 * theirs, so the person is asked first: a script in the page could want one for itself.
 */
export async function inviteHere(
  person: Person,
  project: string,
  email: string,
): Promise<{ ok: true; lines: string } | Refused> {
  const id = repoIdOf(project)
  if (!id || localAddresses().VELLORAN_AUTH_ORIGIN !== authOrigin()) {
    return { ...refused("this project's cloud is not this computer's own"), code: 'not_here' }
  }
  // It is nothing to ask the person about.
  if (!isMailAddress(email)) return refused('that is no e-mail address')
  const detail =
    'You get a few lines to send them, with a key in them. Whoever has these can read and write all projects of your team, while this computer is on.'
  const mayCome = await allows(person, { text: `Let ${plainLine(email)} in?`, detail, yes: 'Let them in' })
  if (!mayCome) return refused('canceled')
  try {
    return { ok: true, lines: await askLocalCloud('invite', '--team', '--', id, email) }
  } catch (error) {
    return refused((error as { stderr?: string }).stderr?.trim() || (error as Error).message)
  }
}
