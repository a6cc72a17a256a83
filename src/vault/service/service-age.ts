import { statSync } from 'node:fs'
import { clientVersion } from '../cloud/client-identity.ts'
import { compareVersions } from '../cloud/update-required.ts'
import { kelmBinaryPath } from '../engine/find-kelm.ts'
import { refusal } from './service-door.ts'

/** By which a caller and a running service tell whether they are of the same build. */
export type BuildStamp = { build: string; kelm: string | null }

export function engineStamp(engine = kelmBinaryPath()): BuildStamp {
  return { build: clientVersion(), kelm: programStamp(engine) }
}

/** "older" when the caller may replace the service, "other" when it must leave it alone, null for the same build. */
export function serviceAge(service: Partial<BuildStamp>, caller: BuildStamp): 'older' | 'other' | null {
  if (!service.build) return 'older'
  const order = compareVersions(service.build, caller.build)
  if (order < 0) return 'older'
  if (order > 0 || service.build !== caller.build) return 'other'
  return (service.kelm ?? null) === caller.kelm ? null : 'other'
}

/** The refusal of a caller whose build is not the service's. */
export function otherBuild(host: { stamp?(): BuildStamp }, { build, kelm }: { build?: unknown; kelm?: unknown }) {
  const stamp = host.stamp?.()
  if (!stamp || typeof build !== 'string') return undefined
  const age = serviceAge(stamp, { build, kelm: typeof kelm === 'string' ? kelm : null })
  return age ? refusal(409, 'this service runs another build', { code: 'build', age, ...stamp }) : undefined
}

function programStamp(program: string | null): string | null {
  if (!program) return null
  try {
    const { size, mtimeMs } = statSync(program)
    return `${size}:${Math.floor(mtimeMs)}`
  } catch {
    return null
  }
}
