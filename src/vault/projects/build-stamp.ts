import { statSync } from 'node:fs'
import { clientVersion } from '../cloud/client-identity.ts'
import { kelmBinaryPath } from '../engine/find-kelm.ts'

/** By which a caller and a running service tell whether they are of the same build. */
export type BuildStamp = { build: string; kelm: string | null }

export function engineStamp(): BuildStamp {
  return { build: clientVersion(), kelm: programStamp(kelmBinaryPath()) }
}

/** "older" when the caller may replace the service, "other" when it must leave it alone, null for the same build. */
export function serviceAge(service: Partial<BuildStamp>, caller: BuildStamp): 'older' | 'other' | null {
  if (!service.build) return 'older'
  const order = compareVersions(service.build, caller.build)
  if (order < 0) return 'older'
  if (order > 0 || service.build !== caller.build) return 'other'
  return (service.kelm ?? null) === caller.kelm ? null : 'other'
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

function compareVersions(a: string, b: string): number {
  const [left, right] = [numbersOf(a), numbersOf(b)]
  for (let at = 0; at < 3; at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

function numbersOf(version: string): number[] {
  return version
    .split(/[-+]/, 1)[0]!
    .split('.')
    .map(part => Number.parseInt(part, 10) || 0)
}
