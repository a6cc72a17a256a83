import { pause } from '../../base/pause.ts'

/** The most edits a matching searches for before it gives up. */
export const EDIT_CAP = 20_000
/** Looks at the clock cost time, too: after so many lines, or edits of the search, comes one. */
const LINES_A_LOOK = 4096
const EDITS_A_LOOK = 32

/** The lines of a text, each with its line end. */
export function splitLines(text: string): string[] {
  const lines: string[] = []
  for (let from = 0; from < text.length; ) {
    const feed = text.indexOf('\n', from)
    const to = feed < 0 ? text.length : feed + 1
    lines.push(text.slice(from, to))
    from = to
  }
  return lines
}

/**
 * For each old line the index of the new line it is matched with, or -1; nothing when the texts are more than `cap`
 * edits apart. Myers' greedy search for the shortest edit script; where dropping an old line and taking a new one
 * reach equally far, dropping wins, which decides what a change block holds.
 */
export async function matchLines(
  oldLines: readonly string[],
  newLines: readonly string[],
  cap = EDIT_CAP,
): Promise<Int32Array | undefined> {
  const [old, fresh] = await numberedLines(oldLines, newLines)
  return matchNumbers(old!, fresh!, cap)
}

/** The same for lines that have their numbers already. */
export async function matchNumbers(old: Int32Array, fresh: Int32Array, cap: number): Promise<Int32Array | undefined> {
  const steps = await searchSteps(old, fresh, Math.min(cap, old.length + fresh.length))
  return steps && followSteps(old, fresh, steps)
}

/** Equal lines of all these texts get equal numbers, which compare faster than texts. */
export async function numberedLines(...texts: (readonly string[])[]): Promise<Int32Array[]> {
  const numbers = new Map<string, number>()
  const numbered = texts.map(lines => new Int32Array(lines.length))
  for (const [index, lines] of texts.entries()) {
    const into = numbered[index]!
    for (let at = 0; at < lines.length; at++) {
      if (at % LINES_A_LOOK === 0) await pause()
      const line = lines[at] as string
      let known = numbers.get(line)
      if (known === undefined) numbers.set(line, (known = numbers.size))
      into[at] = known
    }
  }
  return numbered
}

/** Which step each edit of the shortest script takes: true drops an old line, false takes a new one. */
async function searchSteps(old: Int32Array, fresh: Int32Array, most: number): Promise<boolean[] | undefined> {
  // The furthest old line reached on each diagonal (old less new index), `most + 1` standing for diagonal 0.
  const reached = new Int32Array(2 * most + 3)
  const zero = most + 1
  const passes: Uint8Array[] = []
  for (let edits = 0; edits <= most; edits++) {
    if (edits % EDITS_A_LOOK === 0) await pause()
    // One bit for each diagonal of a pass is all the way back needs: 25 MB at the cap.
    const dropped = new Uint8Array((edits >> 3) + 1)
    passes.push(dropped)
    for (let diagonal = -edits, bit = 0; diagonal <= edits; diagonal += 2, bit++) {
      const below = reached[zero + diagonal - 1] as number
      const above = reached[zero + diagonal + 1] as number
      const drops = diagonal !== -edits && (diagonal === edits || below >= above)
      if (drops) dropped[bit >> 3] = (dropped[bit >> 3] as number) | (1 << (bit & 7))
      let at = edits === 0 ? 0 : drops ? below + 1 : above
      while (at < old.length && at - diagonal < fresh.length && old[at] === fresh[at - diagonal]) at++
      reached[zero + diagonal] = at
      if (at >= old.length && at - diagonal >= fresh.length) return stepsBack(passes, diagonal)
    }
  }
  return undefined
}

function stepsBack(passes: readonly Uint8Array[], last: number): boolean[] {
  const steps: boolean[] = []
  let diagonal = last
  for (let edits = passes.length - 1; edits > 0; edits--) {
    const bit = (diagonal + edits) >> 1
    const drops = (((passes[edits] as Uint8Array)[bit >> 3] as number) & (1 << (bit & 7))) !== 0
    steps.push(drops)
    diagonal += drops ? -1 : 1
  }
  return steps.reverse()
}

/** Between two steps the search followed equal lines as far as they went, so the steps alone give the matching. */
function followSteps(old: Int32Array, fresh: Int32Array, steps: readonly boolean[]): Int32Array {
  const matched = new Int32Array(old.length).fill(-1)
  let from = 0
  let to = 0
  const follow = () => {
    while (from < old.length && to < fresh.length && old[from] === fresh[to]) matched[from++] = to++
  }
  follow()
  for (const drops of steps) {
    if (drops) from++
    else to++
    follow()
  }
  return matched
}
