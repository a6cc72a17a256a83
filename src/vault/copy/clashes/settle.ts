import type { LaterSave } from './since-clash.ts'

export const SETTLE_CHOICES = ['kept', 'other', 'mine', 'theirs', 'both', 'file'] as const
export type SettleChoice = (typeof SETTLE_CHOICES)[number]

export type SettleOptions = { by?: string; onto?: string; confirm?: boolean }

/** What a choice would throw away. */
export type Drop = { path: string; by: string; saves: LaterSave[] }

export type SettleAnswer =
  | { ok: true; settled: string[]; open: number; pushed: boolean }
  | { ok: false; error: string; code?: string; drops?: Drop[] }

export function settleChoiceOf(word: string): SettleChoice | null {
  throw new Error(`not built: ${word}`)
}

/** Ends clashes by a person's choice, as one save. No paths means every open clash. */
export async function settleSuperposition(
  root: string,
  paths: string[],
  choice: SettleChoice,
  options: SettleOptions = {},
): Promise<SettleAnswer> {
  throw new Error(`not built: ${root} ${paths} ${choice} ${options.by}`)
}
