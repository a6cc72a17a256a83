import { keepSecretsOut, keepsSecretsOut } from '../../never-share/holds-secrets.ts'
import { keepNeverShare } from '../../never-share/keep-never-share.ts'
import { noteMovingRules } from '../../never-share/moving-rules.ts'
import { neverShareLines } from '../../never-share/never-share-list.ts'

/**
 * Runs an operation that takes a copy to another save, and puts back the never-share lines that went with it. The
 * operation may call `keepNow` itself, before it stages anything.
 */
export async function movingCopy<Answer extends object>(
  root: string,
  operation: (keepNow: () => void) => Promise<Answer>,
): Promise<Answer & { keptNeverShare?: string[] }> {
  const before = neverShareLines(root)
  const secretsStay = keepsSecretsOut(root)
  const endNote = noteMovingRules(root, before ?? [])
  const kept = new Set<string>()
  const keepNow = () => {
    for (const line of keepNeverShare(root, before)) kept.add(line)
  }
  let answer: Answer
  try {
    answer = await operation(keepNow)
  } finally {
    keepNow()
    if (secretsStay) keepSecretsOut(root)
    endNote()
  }
  return kept.size > 0 ? { ...answer, keptNeverShare: [...kept] } : answer
}
