import { type RouteAnswer, type RunningService, refusal } from './running-service.ts'

/** `GET /v1/agent-run`: what an agent's session did in its last hours. */
export function answerAgentRun(_service: RunningService, _client: string, _session: string): RouteAnswer {
  return refusal(404, 'no transcript known for that session')
}
