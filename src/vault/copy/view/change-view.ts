import type { SetAsideRun } from './set-aside.ts'

export type ViewChange =
  | {
      ok: true
      /** True: it took in more. False: it only narrowed or rewrote the rules. Null: it narrowed first, then widened. */
      widened: boolean | null
      written?: number
      bytes?: number
      setAside?: SetAsideRun
      leftoversUnchecked?: boolean
      /** Files with unsaved changes that left the view; they stay on disk. */
      unsavedLeaving?: string[]
      note?: string
    }
  | ViewRefused

export type ViewRefused = {
  ok: false
  error: string
  code?: string
  bytes?: number
  limit?: number | null
  free?: number | null
}

/** Changes what a copy takes in. An empty list takes in the whole project; `yes` passes the download limit. */
export async function changeView(copy: string, lines: string[], options: { yes?: boolean } = {}): Promise<ViewChange> {
  throw new Error('not built')
}
