export const PICK_FILE = '.quarn/velloran-pick'

/** The chosen change blocks of a file staged in part, and the save they were chosen against. */
export type PickedPart = { revision: string; ids: string[] }

/** The staging list of a project. */
export type PickState = { v: 1; paths: string[]; parts?: Record<string, PickedPart> }

export function readPickState(_root: string): PickState {
  throw new Error('not built')
}
export function readPick(_root: string): string[] {
  throw new Error('not built')
}
export function readParts(_root: string): Record<string, PickedPart> {
  throw new Error('not built')
}
export function writePick(_root: string, _paths: readonly string[], _parts?: Record<string, PickedPart | null>): void {
  throw new Error('not built')
}
/** An absolute path as a project path. */
export function inRoot(_root: string, _path: string): string {
  throw new Error('not built')
}
