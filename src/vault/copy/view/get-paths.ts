import type { ViewRefused } from './change-view.ts'
import type { SetAsideRun } from './set-aside.ts'

export type PathsGot =
  | {
      ok: true
      fetched: string[]
      kept: string[]
      missing: string[]
      note?: string
      written?: number
      bytes?: number
      setAside?: SetAsideRun
    }
  | (ViewRefused & { fetched?: string[] })

/** Brings named paths into the copy. */
export async function getPaths(copy: string, paths: string[], yes = false): Promise<PathsGot> {
  throw new Error('not built')
}
