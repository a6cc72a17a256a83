/** Files moved out of the way by one widening. */
export type SetAsideRun = { folder: string; files: string[]; bytes: number }

/** Tells the person where the files in the way went. */
export function setAsideWords(run: SetAsideRun): string {
  throw new Error('not built')
}
