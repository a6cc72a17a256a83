import { EDIT_CAP } from './match-lines.ts'

export type MergeResult = { text: string; conflicts: number }

export type MergeLabels = { ours: string; base: string; theirs: string }

export function diff3Merge(
  _base: string,
  _ours: string,
  _theirs: string,
  _labels: MergeLabels,
  _cap = EDIT_CAP,
): MergeResult | undefined {
  throw new Error('not built')
}
