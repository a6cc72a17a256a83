import { fieldsOf, words } from '../../base/json-of.ts'
import { isRecent } from '../../base/times.ts'
import { pathKey } from '../../install/path-key.ts'
import {
  type AgentEvent,
  type AgentSession,
  carriesContext,
  type HookContext,
  normalize,
  type SessionFiles,
} from '../agents/agent-event.ts'
import { HOOK_TEXT_CAP, shaped } from '../agents/hook-answer.ts'
import { placeAsListed } from '../agents/project-paths.ts'
import type { HookAnswer } from '../plovertack/answer-form.ts'
import { isHarnessId } from '../plovertack/harness.ts'
import { hookDeadline } from '../plovertack/hook-time-limits.ts'
import {
  familyOf,
  hasEndedQuietly,
  hear,
  heardAgents,
  isHeard,
  longestSilence,
  mayBeLast,
  sessionKey,
  sessionsHeard,
} from './agent-sessions.ts'
import { checkClaims } from './renew-claims.ts'
import { sayPresence, sayPresenceIn } from './say-presence.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'
import type { RunningService } from './service-host.ts'

/** What the service's status tells of the agents it has heard. */
export type AgentsHeard = {
  /** Copies of every kept session. */
  sessions: AgentSession[]
  /** How many hook events came in. */
  hooks: number
  /** How many characters of answers went out. */
  hookChars: number
}

type Answering = {
  hooks: number
  hookChars: number
  held: HeldContext
  isFirstTouch: ReturnType<typeof firstTouches>
  /** The last answer took long: the vault is slow, and no agent is to wait for it again and again. */
  isSlow: boolean
}

/** So much sooner than the hook's own end an answer must be on its way. */
const MARGIN_MS = 2000
const SLOW_MS = 2500
const WAIT_WHEN_SLOW_MS = 300
/** Just after a session has ended quietly. */
const AFTER_QUIET_MS = 50

const answering = new WeakMap<RunningService, Answering>()
const quietEnds = new WeakMap<AgentSession, NodeJS.Timeout>()

function answeringOf(service: RunningService): Answering {
  let state = answering.get(service)
  if (!state) {
    state = { hooks: 0, hookChars: 0, held: heldContext(), isFirstTouch: firstTouches(), isSlow: false }
    answering.set(service, state)
  }
  return state
}

export function agentsHeard(service: RunningService): AgentsHeard {
  const { hooks, hookChars } = answeringOf(service)
  return { sessions: structuredClone(sessionsHeard(service)), hooks, hookChars }
}

/**
 * `POST /v1/hook/<key>/<client>/<event>`: an agent's own HTTP hook, once its key has let it in. A text is sent as it
 * is, with status 200; anything else is a refusal.
 */
export async function answerHttpHook(
  service: RunningService,
  { client, event }: { client: string; event: string },
  payload: string,
): Promise<string | RouteAnswer> {
  if (!isHarnessId(client)) return refusal(404, 'not an agent tool whose hooks Velloran writes')
  if (service.host.presenceOn?.() === false) return '{}'
  const answer = await answerHook(service, client, event, fieldsOf(payload))
  return answer.trim().startsWith('{') ? answer : '{}'
}

/** `POST /v1/hook-cmd`: an event that the command-line tool passes on. */
export async function answerHookCommand(
  service: RunningService,
  body: Record<string, unknown>,
  gone?: AbortSignal,
): Promise<RouteAnswer> {
  const { client, event, payload = {} } = body
  return fine({ stdout: await answerHook(service, words(client) ?? '', words(event) ?? '', payload, gone) })
}

/** `POST /v1/agent`: a session that is known through its MCP calls. */
export function hearMcpSession(service: RunningService, body: Record<string, unknown>): RouteAnswer {
  const client = mcpClient(words(body.client) ?? '')
  const session = words(body.session) ?? ''
  const cwd = words(body.cwd)
  if (!client || !/^[A-Za-z0-9._:-]{1,128}$/.test(session) || !cwd) return refusal(400, 'client, session and cwd')
  const kind = body.kind === 'start' || body.kind === 'end' ? body.kind : 'tool'
  if (kind !== 'end' && isHooked(service, client, cwd)) return fine({ session: null, hooked: true })

  const told = hearAndSay(service, { client, harness: client, event: `mcp:${kind}`, kind, session, cwd })
  if (kind === 'end') return fine({ session: null })
  return fine({ session: structuredClone(told) })
}

/** Hears an agent's event and answers the text that its hook prints. */
async function answerHook(
  service: RunningService,
  client: string,
  eventName: string,
  payload: unknown,
  gone?: AbortSignal,
): Promise<string> {
  const state = answeringOf(service)
  const told = normalize(client, eventName, payload)
  if (!told) return ''
  const event = asListed(service, told)
  const key = sessionKey(event)
  const { files } = heardAgents(service)
  // What a session has edited still counts when it has ended, but at its start an agent hears who works there now.
  const counts = (other: AgentSession) => (event.kind === 'start' ? worksNow(other) : isHeard(other))
  const others = structuredClone(sessionsHeard(service).filter(other => sessionKey(other) !== key && counts(other)))
  try {
    hearAndSay(service, event)
    state.hooks++
    if (event.kind === 'end') state.held.drop(key)
    if (event.kind === 'model') return ''
    checkClaims(service)
    const answer = await answerInTime(service, event, {
      sessions: others,
      own: listenerOf(event, files.get(key)),
      rings: root => service.projectAround(root)?.rings ?? 0,
      firstTouch: state.isFirstTouch(event),
    })
    const left = withHeld(state.held, event, answer)
    // Whoever asked waits no longer.
    if (gone?.aborted && event.kind !== 'end') {
      state.held.hold(key, left.context ?? '')
      return ''
    }
    const text = shaped(event, left)
    state.hookChars += text.length
    return text
  } catch (error) {
    service.host.say(`a hook answer failed: ${(error as Error).message}`)
    return ''
  }
}

function worksNow(session: AgentSession): boolean {
  return !mayBeLast(session) && !hasEndedQuietly(session)
}

/** The record of who hears the answer: the session's own, or that of a helper of its agent. */
function listenerOf({ subagent }: AgentEvent, session?: SessionFiles): SessionFiles | undefined {
  if (!session || !subagent) return session
  session.subagents ??= new Map()
  const own = session.subagents.get(subagent) ?? { touched: session.touched }
  session.subagents.set(subagent, own)
  return own
}

function asListed({ projects }: RunningService, event: AgentEvent): AgentEvent {
  const roots = [...projects.values()].map(({ p }) => p.path)
  const { cwd, file, files } = event
  const listed = (place: string) => placeAsListed(place, roots)
  return { ...event, cwd: listed(cwd), ...(file && { file: listed(file) }), ...(files && { files: files.map(listed) }) }
}

/** What there is to say by the time the agent's hook must end. What comes later is held for the next event. */
async function answerInTime(service: RunningService, event: AgentEvent, context: HookContext): Promise<HookAnswer> {
  if (!service.host.hook) return {}
  const state = answeringOf(service)
  const limit = state.isSlow ? WAIT_WHEN_SLOW_MS : hookDeadline(event.client, event.event) - MARGIN_MS
  const began = Date.now()
  let timer: NodeJS.Timeout | undefined
  let isLate = false
  const late = new Promise<HookAnswer>(resolve => {
    timer = setTimeout(() => {
      isLate = true
      // At the end nothing is asked of the vault.
      state.isSlow ||= event.kind !== 'end'
      resolve({})
    }, limit)
  })
  const answer = service.host.hook(event, context).then(answer => {
    state.isSlow = Date.now() - began > SLOW_MS
    if (isLate && event.kind !== 'end') state.held.hold(sessionKey(event), answer.context ?? '')
    return answer
  })
  // Its failure is told by whoever waits for it; nobody does once it is late.
  answer.catch(() => {})
  try {
    return await Promise.race([answer, late])
  } finally {
    clearTimeout(timer)
  }
}

/** The answer with what could not be told before; what this event cannot carry, or not both, is held for the next. */
function withHeld(held: HeldContext, event: AgentEvent, { context = '', message }: HookAnswer): HookAnswer {
  const rest = message === undefined ? {} : { message }
  const key = sessionKey(event)
  if (carriesContext(event)) {
    const before = event.subagent ? '' : held.take(key)
    const both = joined(before, context)
    if (!before || both.length <= HOOK_TEXT_CAP) return { ...rest, context: both }
    held.hold(key, context)
    return { ...rest, context: before }
  }
  if (event.kind !== 'end') held.hold(key, context)
  return rest
}

function hearAndSay(service: RunningService, event: AgentEvent): AgentSession {
  const before = heardAgents(service).sessions.get(sessionKey(event))?.cwd
  const session = hear(service, event)
  sayPresenceIn(service, session.cwd)
  // It may have left another project.
  if (before !== undefined && before !== session.cwd) sayPresenceIn(service, before)
  clearTimeout(quietEnds.get(session))
  if (event.kind !== 'end') quietEnds.set(session, sayQuietEnd(service, session))
  return session
}

/** Once more when the session has ended quietly, so that it is said no longer. */
function sayQuietEnd(service: RunningService, session: AgentSession): NodeJS.Timeout {
  return setTimeout(() => {
    const around = service.projectAround(session.cwd)
    if (around) sayPresence(service, pathKey(around.p.path))
  }, longestSilence(session) + AFTER_QUIET_MS).unref()
}

/** Whether the agent behind an MCP client is heard through its hooks already. */
function isHooked(service: RunningService, client: string, cwd: string): boolean {
  const project = service.projectAround(cwd)
  return sessionsHeard(service).some(
    session =>
      session.via !== 'mcp' &&
      familyOf(session.client) === familyOf(client) &&
      service.projectAround(session.cwd) === project &&
      !hasEndedQuietly(session),
  )
}

function mcpClient(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9._@-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)
}

const TOUCHES_MOST = 20_000

/** Tells whether an event names a file that its client has not touched before. */
function firstTouches(): (event: AgentEvent) => boolean {
  const touched = new Set<string>()
  return ({ client, file }) => {
    if (!file) return false
    const key = `${client}\n${pathKey(file)}`
    if (touched.has(key)) return false
    if (touched.size >= TOUCHES_MOST) touched.clear()
    touched.add(key)
    return true
  }
}

const HELD_MS = 30 * 60_000
const HELD_MOST = 2000

/** Texts for agents that could not take them yet, until their next event that can. */
type HeldContext = {
  hold(sessionKey: string, text: string): void
  /** The session's text, which is then held no longer. */
  take(sessionKey: string): string
  drop(sessionKey: string): void
}

export function heldContext(): HeldContext {
  const held = new Map<string, { text: string; at: number }>()
  const take = (key: string) => {
    const kept = held.get(key)
    held.delete(key)
    return kept && isRecent(kept.at, HELD_MS) ? kept.text : ''
  }
  return {
    take,
    hold(key, text) {
      if (text.trim() === '') return
      held.set(key, { text: lastLines(joined(take(key), text)), at: Date.now() })
      if (held.size > HELD_MOST) held.delete(held.keys().next().value!)
    },
    drop: key => void held.delete(key),
  }
}

/** As many as an answer takes. A line cut in two would begin with somebody else's words, which could pass for ours. */
function lastLines(text: string): string {
  if (text.length <= HOOK_TEXT_CAP) return text
  const from = text.indexOf('\n', text.length - HOOK_TEXT_CAP - 1)
  return text.slice(from + 1)
}

function joined(...texts: (string | undefined)[]): string {
  return texts
    .map(text => text?.trim())
    .filter(Boolean)
    .join('\n\n')
}
