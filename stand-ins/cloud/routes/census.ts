import { ok } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'

/** The search service's count of its own use, which nobody reads here. */
export const census: Route[] = [
  open('api', 'POST', '/api/usage', (_, ask) => ok({ usageAccepted: typeof ask.body.usage === 'string' })),
]
