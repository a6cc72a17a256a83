import { askTagsEarly, dropEarlyTags } from '../../tags/tag-link.ts'
import { askBatchEarly, dropEarlyBatch } from '../../team/since-start.ts'

/** What was asked of the vault while a transfer runs, so that the reads after it need not ask again. */
type EarlyReads = {
  /** The vault's tags: the answer's status, null for no answer at all. */
  tags: Promise<{ status: number } | null>
  /** Nothing is to take the answers: the transfer failed. */
  drop(): void
}

/** Starts the early reads of a transfer. */
export function transferBegins(root: string, repository: string | null): EarlyReads | undefined {
  if (!repository) return undefined
  askBatchEarly(root, repository)
  const drop = () => {
    dropEarlyBatch(root)
    dropEarlyTags(root)
  }
  return { tags: askTagsEarly(root, repository), drop }
}
