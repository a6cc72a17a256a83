import { isMineId } from '../../../install/author.ts'
import type { ClashEntry, OtherVersion } from './beside/superposition-record.ts'

export const SETTLE_CHOICES = ['kept', 'other', 'mine', 'theirs', 'both', 'file'] as const

export type SettleChoice = (typeof SETTLE_CHOICES)[number]

/** What each choice says in the save's message. */
export const SETTLED_WORDS: Record<SettleChoice, string> = {
  kept: 'kept the saved version',
  other: 'kept the other version',
  mine: 'kept mine',
  theirs: 'kept theirs',
  both: 'kept both as two files',
  file: 'kept the file as it is',
}

/** The choice that a word from outside names, which may be no text at all. */
export function settleChoiceOf(word: unknown): SettleChoice | null {
  const wanted = typeof word === 'string' ? word.trim().toLowerCase() : ''
  return SETTLE_CHOICES.find(choice => choice === wanted) ?? null
}

/** The side that a choice leaves at the path; null when the file stays as it is. Throws when there is no such side. */
export function chooseSide(
  path: string,
  entry: ClashEntry,
  choice: SettleChoice,
  by: string | undefined,
  { myIds, shown }: { myIds: string[]; shown: string | undefined },
): Candidate | null {
  const { kept, versions } = candidatesOf(entry)
  const isMine = (side: Candidate) => isMineId(side.whoId, myIds)
  switch (choice) {
    case 'file':
      return null
    case 'kept':
    case 'both':
      return kept
    case 'other': {
      const other =
        by === undefined
          ? versions.at(-1)
          : (versions.find(side => side.by === by.toLowerCase()) ?? versions.find(side => side.at === by))
      return (
        other ?? refuse(by === undefined ? `${path} has no other version to keep` : `no version of ${path} by ${by}`)
      )
    }
    case 'mine': {
      const own = [kept, ...versions].filter(isMine)
      // Made at two computers: only the person knows which one is meant, unless one of them lies before them.
      const [mine, ...more] = isMine(kept) ? own : own.filter(({ at }) => own.length === 1 || at === shown)
      if (mine && more.length === 0) return mine
      if (own.length === 0) refuse(`none of the versions of ${path} is yours: say kept or other`)
      const are = own.length > versions.length ? 'every version' : 'more than one version'
      return refuse(`${are} of ${path} is yours: say kept or other`)
    }
    case 'theirs':
      return (
        versions.findLast(side => !isMine(side)) ??
        (isMine(kept) ? refuse(`every version of ${path} is yours: say kept or other`) : kept)
      )
  }
}

/** One side of a clash as settling sees it; `at` is null for the kept side and for a deletion. */
export type Candidate = {
  kind: 'kept' | 'version'
  by: string
  whoId?: string
  save: string
  at: string | null
  deleted: boolean
}

function candidatesOf({ kept, versions }: ClashEntry): { kept: Candidate; versions: Candidate[] } {
  const ofVersion = (version: OtherVersion): Candidate => {
    const at = version.deleted ? null : version.at || null
    const { by, whoId, save } = version
    return { kind: 'version', by, whoId, save, at, deleted: at === null }
  }
  return {
    kept: { ...kept, kind: 'kept', at: null, deleted: kept.deleted === true },
    versions: versions.map(ofVersion),
  }
}

function refuse(error: string): never {
  throw new Error(error)
}
