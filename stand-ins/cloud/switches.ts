/** What tests may force. Without a test nothing ever changes these values. */
export type Switches = {
  clockOffsetMs: number
  clientFloor: { minimum: string | null; message: string | null; how: string | null }

  tokenLifeS: number
  /** The next so many uses of a scoped token are refused as stale. */
  staleTokens: { times: number; changed: boolean; retryAfterS: number | null }
  tokensWithoutTeam: boolean

  /** Deletions leave no time to restore. */
  deletedForGood: boolean
  /** Whether the vault can weigh its saves. */
  indexed: boolean
  /** How many entries one page of a folder lists. */
  treePage: number
  /** How many files a share link lists in one answer, and how many readings it lags behind. */
  listingMost: number
  listingLag: number
  /** Archives: how often one is still planned, after how many bytes it breaks off, a wrong range, another content. */
  archivePlanning: number
  archiveCut: number | null
  archiveRangeWrong: boolean
  archiveEdition: number
  /** The next so many readings of tags miss the newest version; and changes are never told, only whole copies. */
  tagsLag: number
  tagsWhole: boolean
}

export function defaultSwitches(): Switches {
  return {
    clockOffsetMs: 0,
    clientFloor: { minimum: null, message: null, how: null },
    tokenLifeS: 3600,
    staleTokens: { times: 0, changed: false, retryAfterS: null },
    tokensWithoutTeam: false,
    deletedForGood: false,
    indexed: true,
    treePage: 5000,
    listingMost: 50_000,
    listingLag: 0,
    archivePlanning: 0,
    archiveCut: null,
    archiveRangeWrong: false,
    archiveEdition: 1,
    tagsLag: 0,
    tagsWhole: false,
  }
}
