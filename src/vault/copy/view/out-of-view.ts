import type { ViewMode } from '../../rules/view-lines.ts'

export type ViewDrift = { ok: boolean; mode: ViewMode; stillOnDisk: string[]; error?: string }

/** Top-level names that are out of the copy's view and still on disk. */
export function viewDrift(copy: string): ViewDrift {
  throw new Error('not built')
}
