import { eventList } from '../../base/event-list.ts'
import { asFields, words } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { askService, readServiceFile, serviceAlive } from './ask-service.ts'

/** What the application is asked to show; `confirm` waits for a yes or no. */
export type UiAsk = Record<string, unknown>
export type UiAnswer = {
  ok?: boolean
  shown?: boolean
  error?: string
  yes?: boolean
  timedOut?: boolean
} & Record<string, unknown>

export const UI_NOT_OPEN = {
  ok: false,
  shown: false,
  error: 'the app is not open on this machine: open Velloran and ask again',
} as const

const OLDER_SERVICE = "this machine's engine service is older than this command: restart Velloran and ask again"
const PLAYER_FIELDS = ['at', 'pause', 'subtitles', 'audio', 'speed', 'fullscreen']
const CONFIRM_MS = 65_000
const PLAYER_MS = 25_000
const SHOW_MS = 8000
const DONE_MS = 3000

/** Questions that other processes have for the person, for the application that is linked to the service. */
export const uiAsked = eventList<[id: string, ask: UiAsk]>()
/** An agent's session on this machine began, changed or ended. */
export const agentsChanged = eventList<[]>()

export const onUiAsk = uiAsked.on
export const onAgentsChanged = agentsChanged.on

/** Where this process reads the service's events. Unless it shows questions it says so: nobody waits for its answer. */
export function eventsPath(): string {
  return uiAsked.size > 0 ? '/v1/events' : '/v1/events?shows=nothing'
}

/** Has the open application show something or ask the person, by way of the background service. */
export async function showInApp(ask: UiAsk): Promise<UiAnswer> {
  const service = readServiceFile(vaultHost().userDataDir())
  if (!service || !serviceAlive(service)) return UI_NOT_OPEN
  const answer = await askService(service, 'POST', '/v1/ui', { ask }, waitFor(ask))
  if (answer?.status === 404) return { ok: false, shown: false, error: OLDER_SERVICE }
  if (typeof answer?.json !== 'object' || answer.json === null || Array.isArray(answer.json)) return UI_NOT_OPEN
  const said = asFields(answer.json)
  return said.shown === true
    ? said
    : { ...said, ok: false, shown: false, error: words(said.error) ?? UI_NOT_OPEN.error }
}

/** Passes on what the person answered, or why nothing could be shown. */
export async function uiAnswer(id: string, answer: UiAnswer): Promise<void> {
  const service = readServiceFile(vaultHost().userDataDir())
  if (service && serviceAlive(service)) await askService(service, 'POST', '/v1/ui-done', { ...answer, id }, DONE_MS)
}

function waitFor(ask: UiAsk): number {
  if (typeof ask.confirm === 'string') return CONFIRM_MS
  return isForPlayer(ask) ? PLAYER_MS : SHOW_MS
}

/** Whether the application is asked to steer its player, which takes a while. */
export function isForPlayer(ask: UiAsk): boolean {
  return PLAYER_FIELDS.some(field => ask[field] !== undefined)
}
