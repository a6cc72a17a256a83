import { asFields, jsonOf } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { quickPost } from '../service-calls/quick-post.ts'
import { readServiceFile, serviceAlive } from '../service-calls/service-file.ts'
import { type AgentEvent, carriesContext, hookDeadline, normalize } from './hook-talk.ts'

/** So much sooner than the hook's end the service is waited for no longer. */
const MARGIN_MS = 1500
/** Without the service's memory of the session, only these have something to tell. */
const TOLD_ALONE = new Set(['start', 'edit', 'end'])

/** Builds the answer in this process, which takes far more of the vault than asking the service. */
export type AnswerHere = (event: AgentEvent) => Promise<string>

/** What an agent's hook prints, by the end of the time that the agent gives it. It never throws. */
export async function hookOutput(
  client: string,
  eventName: string,
  text: string,
  answerHere: AnswerHere,
): Promise<string> {
  const payload = text.trim() === '' ? {} : jsonOf(text)
  if (payload === null) return ''
  try {
    const event = normalize(client, eventName, payload)
    if (!event) return ''
    const service = readServiceFile(vaultHost().userDataDir())
    if (service && serviceAlive(service)) {
      const wait = hookDeadline(client, eventName) - MARGIN_MS
      // Where an agent does not say its folder, it is the one that this process was started in.
      const asked = { client, event: eventName, payload: { ...asFields(payload), cwd: event.cwd } }
      const answer = await quickPost(service, '/v1/hook-cmd', asked, wait)
      if (answer?.status === 200) return String(asFields(answer.json).stdout ?? '')
    }
    // At the end an agent only takes a message for the person.
    const isHeard = event.kind === 'end' || carriesContext(event)
    return TOLD_ALONE.has(event.kind) && isHeard ? await answerHere(event) : ''
  } catch {
    return ''
  }
}
