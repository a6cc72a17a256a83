import type { ViewMode } from '../../rules/view-lines.ts'
import type { ViewRefused } from './change-view.ts'
import type { SetAsideRun } from './set-aside.ts'

export type SparseOptions = {
  mode?: ViewMode
  /** The whole list, each entry saying whether it is in view. */
  entries?: { path: string; inView: boolean }[]
  /** A whole new list. */
  set?: string[]
  add?: string[]
  remove?: string[]
  /** Replaces rules that someone wrote by hand. */
  force?: boolean
  yes?: boolean
}

export type SparseAnswer =
  | {
      ok: true
      mode: ViewMode
      paths: string[]
      rules: string[]
      widened: boolean | null
      unmatched: string[]
      allKeepsUnmatched: boolean
      stillOnDisk: string[]
      written?: number
      bytes?: number
      setAside?: SetAsideRun
      unsavedLeaving?: string[]
      note?: string
    }
  | ViewRefused

/** Replaces or edits a copy's view as a list. */
export async function sparseSet(copy: string, options: SparseOptions): Promise<SparseAnswer> {
  throw new Error('not built')
}
