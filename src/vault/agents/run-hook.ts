import { asFields, jsonOf } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { hookDeadline } from '../plovertack/hook-time-limits.ts'
import { askPatiently, quickPost, quickTell, readServiceFile, serviceAlive } from '../service-calls/ask-service.ts'
import { type AgentEvent, normalize, readsAnswer } from './agent-event.ts'
import { hooksAreOff } from './hooks-state.ts'

const ROUTE = '/v1/hook-cmd'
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
    if (hooksAreOff()) return ''
    const event = normalize(client, eventName, payload)
    if (!event) return ''
    const isRead = readsAnswer(event)
    const service = readServiceFile(vaultHost().userDataDir())
    if (service && serviceAlive(service)) {
      // Where an agent does not say its folder, it is the one that this process was started in.
      const asked = { client, event: eventName, payload: { ...asFields(payload), cwd: event.cwd } }
      if (!isRead) {
        await quickTell(service, ROUTE, asked)
        return ''
      }
      const wait = hookDeadline(client, eventName) - MARGIN_MS
      const answer = await askPatiently(wait, wait => quickPost(service, ROUTE, asked, wait))
      if (answer?.status === 200) return String(asFields(answer.json).stdout ?? '')
    }
    return TOLD_ALONE.has(event.kind) && isRead ? await answerHere(event) : ''
  } catch {
    return ''
  }
}
