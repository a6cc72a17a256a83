import { pause } from '../../base/pause.ts'
import { EDIT_CAP, matchNumbers, numberedLines, splitLines } from './match-lines.ts'

export type MergeResult = {
  text: string
  /** How many regions both sides changed in different ways; each stands between markers in the text. */
  conflicts: number
}

/** What the markers call the three sides. */
export type MergeLabels = { ours: string; base: string; theirs: string }

/** One text with the changes of both; nothing where somebody has to choose. */
export async function bothChanges(base: string, ours: string, theirs: string): Promise<string | undefined> {
  const merged = await diff3Merge(base, ours, theirs, { ours: '', base: '', theirs: '' })
  return merged?.conflicts === 0 ? merged.text : undefined
}

/** Merges two changed texts over their common base; nothing when a side is more than `cap` edits from it. */
export async function diff3Merge(
  baseText: string,
  oursText: string,
  theirsText: string,
  labels: MergeLabels,
  cap = EDIT_CAP,
): Promise<MergeResult | undefined> {
  const base = splitLines(baseText)
  const ours = splitLines(oursText)
  const theirs = splitLines(theirsText)
  const [ofBase, ofOurs, ofTheirs] = (await numberedLines(base, ours, theirs)) as [Int32Array, Int32Array, Int32Array]
  const inOurs = await matchNumbers(ofBase, ofOurs, cap)
  const inTheirs = inOurs && (await matchNumbers(ofBase, ofTheirs, cap))
  if (!inOurs || !inTheirs) return undefined
  await pause()

  const merged: string[] = []
  let conflicts = 0
  const passed = { base: 0, ours: 0, theirs: 0 }
  const closeRegion = (baseTo: number, oursTo: number, theirsTo: number) => {
    if (baseTo === passed.base && oursTo === passed.ours && theirsTo === passed.theirs) return
    const region = {
      base: base.slice(passed.base, baseTo),
      ours: ours.slice(passed.ours, oursTo),
      theirs: theirs.slice(passed.theirs, theirsTo),
    }
    const settled = settledSide(region)
    merged.push(settled ? settled.join('') : conflictText(region, labels))
    if (!settled) conflicts++
  }

  // A line that stands on all three sides is stable; what lies between two of them is one region.
  for (let at = 0; at < base.length; at++) {
    const oursAt = inOurs[at] as number
    const theirsAt = inTheirs[at] as number
    if (oursAt < passed.ours || theirsAt < passed.theirs) continue
    closeRegion(at, oursAt, theirsAt)
    merged.push(base[at] as string)
    passed.base = at + 1
    passed.ours = oursAt + 1
    passed.theirs = theirsAt + 1
  }
  closeRegion(base.length, ours.length, theirs.length)
  return { text: merged.join(''), conflicts }
}

type Region = { base: string[]; ours: string[]; theirs: string[] }

/** The side that a region takes when only one changed it, or both alike. */
function settledSide({ base, ours, theirs }: Region): string[] | undefined {
  if (sameLines(ours, base)) return theirs
  if (sameLines(theirs, base) || sameLines(ours, theirs)) return ours
  return undefined
}

function sameLines(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((line, index) => line === b[index])
}

function conflictText(region: Region, labels: MergeLabels): string {
  const whole = (lines: readonly string[]) => lines.map(line => (line.endsWith('\n') ? line : `${line}\n`)).join('')
  return [
    `<<<<<<< ${labels.ours}\n`,
    whole(region.ours),
    `||||||| ${labels.base}\n`,
    whole(region.base),
    '=======\n',
    whole(region.theirs),
    `>>>>>>> ${labels.theirs}\n`,
  ].join('')
}
