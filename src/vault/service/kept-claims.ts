import { type RouteAnswer, type RunningService, refusal } from './running-service.ts'

/** Renews the claims of agents that still work where they claimed, and gives up the others. */
export function checkClaims(_service: RunningService): void {}

/** How often the service checks them. */
export function claimCheckMs(): number {
  return 150_000
}

/** `POST /v1/claimed`: an agent's claim to be kept, or kept no longer. */
export function keepClaim(_service: RunningService, _body: Record<string, unknown>): RouteAnswer {
  return refusal(400, 'root, ticket, client and session')
}
