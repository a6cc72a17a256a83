/** By which a caller and a running service tell whether they are of the same build. */
export type BuildStamp = { build: string; kelm: string | null }

export function engineStamp(): BuildStamp {
  throw new Error('not built')
}

/** "older" when the caller may replace the service, "other" when it must leave it alone, null for the same build. */
export function serviceAge(_service: Partial<BuildStamp>, _caller: BuildStamp): 'older' | 'other' | null {
  throw new Error('not built')
}
