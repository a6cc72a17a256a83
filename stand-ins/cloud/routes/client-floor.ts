import { ok } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'

/** The least version that may sync: none, unless a test names one. */
export const clientFloor: Route[] = [
  open('site', 'GET', '/api/client/floor', cloud => ok({ ...cloud.switches.clientFloor })),
]
