import type { Answer, Service } from './http/answer.ts'

/** The part of a cloud that exists only when it was started for tests: what came in, and what is forced on it. */
export type TestControl = {
  /** Opens the control routes; made anew at every start. */
  key: string
  rules: Rule[]
  requests: Logged[]
  /** Aborted when the requests that rules keep waiting are to go on. */
  waits: AbortController
}

/** What happens to the requests it fits. */
export type Rule = {
  service?: Service
  method?: string
  /** A piece of the path. */
  path?: string
  /** How many requests it takes; without a number all, until the rules are cleared. */
  times?: number
  /** How long the answer waits, unless the rules end before. */
  delayMs?: number
  /** The connection ends without an answer. */
  drop?: boolean
  /** Headers of the request that the route does not see. */
  without?: string[]
  /** Answered instead of the route. */
  status?: number
  json?: unknown
  html?: string
  /** Set over those of the answer, the route's own included. */
  headers?: Record<string, string>
  /** The connection ends after so many bytes of the answer. */
  cutAfter?: number
}

export type Logged = {
  service: Service | null
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, unknown>
  body?: unknown
}

/** Notes a request, and answers the first rule that fits it. */
export function ruleFor(control: TestControl, asked: Logged): Rule | undefined {
  control.requests.push(asked)
  const rule = control.rules.find(rule => fits(rule, asked))
  if (rule?.times !== undefined && --rule.times <= 0) control.rules.splice(control.rules.indexOf(rule), 1)
  return rule
}

/** What a rule answers instead of the route; undefined leaves the answer to the route. */
export function ruledAnswer({ status, html, json }: Rule): Answer | undefined {
  if (html !== undefined) return { status: status ?? 200, headers: { 'content-type': 'text/html' }, bytes: html }
  return status === undefined ? undefined : { status, json: json ?? { ok: status < 300 } }
}

function fits(rule: Rule, { service, method, path }: Logged): boolean {
  return (
    (rule.service ?? service) === service &&
    (rule.method ?? method) === method &&
    (rule.path === undefined || path.includes(rule.path))
  )
}

/** What tests may force. Without a test nothing ever changes these values; for those that are null, the cloud has its own. */
export type Switches = {
  clockOffsetMs: number
  clientFloor: { minimum: string | null; message: string | null; how: string | null }

  tokenLifeS: number | null
  /** The next so many uses of a scoped token are refused as stale. */
  staleTokens: { times: number; changed: boolean; retryAfterS: number | null }
  tokensWithoutTeam: boolean

  /** What becomes of the next pushes: refused in these words, or taken another way when their branch has moved on. */
  pushes: { times: number; refuse?: string; whenBehind?: 'merge' | 'later' | 'diverged' }
  /** How long an accepted push waits before it is merged; null: until a test lands it. */
  landAfterMs: number | null

  /** Deletions leave no time to restore. */
  deletedForGood: boolean
  /** Whether the vault can weigh its saves. */
  indexed: boolean
  treePage: number | null
  listingMost: number | null
  /** How many readings a share link lags behind. */
  listingLag: number
  /** How often an archive is still being planned. */
  archivePlanning: number
  /** Files that the signed addresses of every save serve at this size, made from their offsets; no disk holds them. */
  madeFiles: { path: string; size: number }[]

  /** The next so many readings of tags miss the newest version; and changes are never told, only whole copies. */
  tagsLag: number
  tagsWhole: boolean

  /** The next so many readings of a board miss its newest change, and pages of its list that begin again. */
  boardLag: number
  boardRestarts: number
  boardPage: number | null

  runSilenceMs: number | null

  /** Sockets that answer no ping, that close after a time, and whose news of a save leave out its number. */
  bells: { silent: boolean; closeAfterMs: number | null; headWithoutSave: boolean }
}

export function defaultSwitches(): Switches {
  return {
    clockOffsetMs: 0,
    clientFloor: { minimum: null, message: null, how: null },
    tokenLifeS: null,
    staleTokens: { times: 0, changed: false, retryAfterS: null },
    tokensWithoutTeam: false,
    pushes: { times: 0 },
    landAfterMs: 0,
    deletedForGood: false,
    indexed: true,
    treePage: null,
    listingMost: null,
    listingLag: 0,
    archivePlanning: 0,
    madeFiles: [],
    tagsLag: 0,
    tagsWhole: false,
    boardLag: 0,
    boardRestarts: 0,
    boardPage: null,
    runSilenceMs: null,
    bells: { silent: false, closeAfterMs: null, headWithoutSave: false },
  }
}
