import { storedNameProblem } from '../../../../base/stored-path.ts'
import type { CopyStatus } from '../../../engine/copy-status.ts'
import { lastMakerOf, type Maker, makerOf, selfMaker, unknownMaker } from '../../../history/save-maker.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { type SuperpositionRecord, superposedAt } from '../beside/superposition-record.ts'
import { type ClashFile, otherSave } from './waiting-merge.ts'

/** What came together: this copy's save and the other side's, and the files that both changed. */
export type Merging = Pick<CopyStatus, 'here' | 'incoming' | 'vault' | 'clashing'> & {
  /** The save that both sides' files come from, where that is another one than their histories tell. */
  base?: string
}

/** `maker` made the save, which may be another person than who last changed a file in it. */
type Side = { save: string; maker: Maker; record: SuperpositionRecord }

export type MadeFile = ClashFile & { makers: { here: Maker; other: Maker } }

export type Sides = {
  here: Side
  other: Side
  /** The person as the maker of the versions set aside for them. */
  me: Maker
  /** The other side is the vault's branch: its version wins the path, for everybody. */
  withVault: boolean
  ancestor: string | null
  /** The record that both sides come from. */
  base: SuperpositionRecord
}

export async function sidesOf(root: string, status: Merging): Promise<Sides> {
  const { here, vault } = status
  if (!here) throw new Error('the status names no revision for this copy')
  const other = otherSave(status)
  if (!other) throw new Error('the status names no other side to keep')
  const [mine, theirs, ancestor] = await Promise.all([
    sideOf(root, here),
    sideOf(root, other),
    status.base ?? commonAncestor(root, here, other).catch(() => null),
  ])
  const [me, base] = [usable(selfMaker(), { by: 'me' }), await superposedAt(root, ancestor)]
  return { here: mine, other: theirs, me, withVault: other === vault, ancestor, base }
}

async function sideOf(root: string, save: string): Promise<Side> {
  const [maker, record] = await Promise.all([makerOf(root, save), superposedAt(root, save)])
  return { save, maker: usable(maker, unknownMaker(save)), record }
}

/** Who last changed a file on either side. */
export async function makersOf(root: string, path: string, { here, other }: Sides): Promise<MadeFile['makers']> {
  const of = async ({ save, maker }: Side) => usable((await lastMakerOf(root, path, save)) ?? maker, maker)
  const [mine, theirs] = await Promise.all([of(here), of(other)])
  return { here: mine, other: theirs }
}

/** A word such as "con" cannot stand in a file name: the version then carries the word of an unknown maker. */
function usable(maker: Maker, unknown: Maker): Maker {
  return storedNameProblem(maker.by) ? { ...maker, by: unknown.by } : maker
}
