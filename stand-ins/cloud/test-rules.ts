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
