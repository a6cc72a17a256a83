import { serviceAge } from './service-age.ts'
import type { ServiceHost } from './service-host.ts'

/** An answer of a route: a JSON object, `ok` among its fields. */
export type RouteAnswer = { status: number; body: { ok: boolean } & Record<string, unknown> }

export function fine(fields: Record<string, unknown> = {}): RouteAnswer {
  return { status: 200, body: { ok: true, ...fields } }
}

export function refusal(status: number, error: string, fields: Record<string, unknown> = {}): RouteAnswer {
  return { status, body: { ok: false, error, ...fields } }
}

/** The refusal of a caller whose build is not the service's. */
export function otherBuild(host: ServiceHost, { build, kelm }: { build?: unknown; kelm?: unknown }) {
  const stamp = host.stamp?.()
  if (!stamp || typeof build !== 'string') return undefined
  const age = serviceAge(stamp, { build, kelm: typeof kelm === 'string' ? kelm : null })
  return age ? refusal(409, 'this service runs another build', { code: 'build', age, ...stamp }) : undefined
}
