export const MASS_DELETE_SOME = 100
export const MASS_DELETE_ANY = 1000

/** What a save would delete, and of how many files. */
export type MassDelete = { deleting: number; of: number | null }

export async function massDelete(_root: string, _deleting: number, _stageOutput: string): Promise<MassDelete | null> {
  throw new Error('not built')
}
export async function parentFilesHere(_root: string, _deleting: number, _adding: number): Promise<number | null> {
  throw new Error('not built')
}
export function massDeleteWords(_deleting: number, _of: number | null): string {
  throw new Error('not built')
}
