import type { DownloadRefused } from '../../downloads/download-refused.ts'
import type { SetAsideRun } from '../../downloads/set-aside.ts'

/** What came of a change of what a copy takes in. */
export type ViewChange =
  | {
      ok: true
      /** True: it took in more. False: it only narrowed or rewrote the rules. Null: it narrowed first, then widened. */
      widened: boolean | null
      written?: number
      bytes?: number
      setAside?: SetAsideRun
      /** Not every file could be looked at that an earlier narrowing may have left. */
      leftoversUnchecked?: boolean
      /** Files with unsaved changes that left the view; they stay on disk. */
      unsavedLeaving?: string[]
      note?: string
    }
  | ViewRefused

export type ViewRefused = DownloadRefused
