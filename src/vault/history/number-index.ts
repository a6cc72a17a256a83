import type { Tally } from './tally.ts'

export const NUMBER_INDEX_FROM = 500

/** Every hundredth save of a branch and the branch's counts, kept in a file that grows with the branch. */
export type NumberIndex = {
  hi: number
  hiSig: string
  stride: number
  zone: string
  tally: Tally
  /** [save number, save id, time in ms], oldest first. */
  points: [number, string, number][]
}

export async function ensureNumberIndex(copy: string): Promise<NumberIndex | null> {
  throw new Error('not built')
}
