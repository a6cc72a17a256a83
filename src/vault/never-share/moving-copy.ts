import { keepingHome, keepNeverShare, noteMovingRules } from './keep-never-share.ts'
import { neverShareLines } from './never-share-list.ts'

/**
 * Runs an operation that takes a copy to another save, and puts back the never-share lines that went with it. The
 * operation may call `keepNow` itself, before it stages anything.
 */
export async function movingCopy<Answer extends object>(
  root: string,
  operation: (keepNow: () => void) => Promise<Answer>,
): Promise<Answer & { keptNeverShare?: string[] }> {
  const rules = rulesOnTheMove(root)
  let answer: Answer
  let kept: string[]
  try {
    answer = await operation(rules.keepNow)
  } finally {
    kept = await rules.end()
  }
  return kept.length > 0 ? { ...answer, keptNeverShare: kept } : answer
}

type RulesOnTheMove = {
  /** Puts back those that are gone by now. */
  keepNow(): void
  /** The copy is where it was to go. Answers the rules that were put back on the way. */
  end(): Promise<string[]>
}

/** Notes a copy's never-share rules before its list may become that of another save. */
export function rulesOnTheMove(root: string): RulesOnTheMove {
  const before = neverShareLines(root)
  const endNote = noteMovingRules(root, before ?? [])
  const keepHome = keepingHome(root)
  const kept = new Set<string>()
  const keepNow = () => {
    for (const line of keepNeverShare(root, before)) kept.add(line)
  }
  return {
    keepNow,
    async end() {
      keepNow()
      endNote()
      // A line that could not be put back keeps nothing out.
      await keepHome()
      return [...kept]
    },
  }
}
