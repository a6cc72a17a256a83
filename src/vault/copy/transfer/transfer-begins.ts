/** What was asked of the vault while a transfer runs, so that the reads after it need not ask again. */
export type EarlyReads = {
  /** The vault's tags: the answer's status, null for no answer at all. */
  tags?: Promise<{ status: number } | null>
  /** Nothing is to take the answers: the transfer failed. */
  drop(): void
}

type Begin = (root: string, repository: string) => EarlyReads

let begin: Begin | undefined

/** Starts the early reads of a transfer; nothing while no part of the program wants any. */
export function transferBegins(root: string, repository: string | null): EarlyReads | undefined {
  return repository ? begin?.(root, repository) : undefined
}

export function joinTransferBegins(work: Begin): void {
  begin = work
}

export function resetForTests(): void {
  begin = undefined
}
