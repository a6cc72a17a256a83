/** What tests may force. Without a test nothing ever changes these values. */
export type Switches = {
  clockOffsetMs: number
  clientFloor: { minimum: string | null; message: string | null; how: string | null }

  tokenLifeS: number
  /** The next so many uses of a scoped token are refused as stale. */
  staleTokens: { times: number; changed: boolean; retryAfterS: number | null }
  tokensWithoutTeam: boolean

  /** What becomes of the next pushes: refused in these words, or taken another way when their branch has moved on. */
  pushes: { times: number; refuse?: string; whenBehind?: 'merge' | 'later' | 'diverged' }
  /** How long an accepted push waits before it is merged; null: until a test lands it. */
  landAfterMs: number | null

  /** Deletions leave no time to restore. */
  deletedForGood: boolean
  /** Whether the vault can weigh its saves. */
  indexed: boolean
  /** How many entries one page of a folder lists. */
  treePage: number
  /** How many files a share link lists in one answer, and how many readings it lags behind. */
  listingMost: number
  listingLag: number
  /** How often an archive is still being planned. */
  archivePlanning: number
  /** Files that the signed addresses of every save serve at this size, made from their offsets; no disk holds them. */
  madeFiles: { path: string; size: number }[]

  /** The next so many readings of tags miss the newest version; and changes are never told, only whole copies. */
  tagsLag: number
  tagsWhole: boolean

  /** The next so many readings of a board miss its newest change, and pages of its list that begin again. */
  boardLag: number
  boardRestarts: number
  /** How many threads one page of a board's list holds, and how many entries one answer to what is new there. */
  boardPage: number

  /** After how long a run's machine that says nothing counts as gone; it says something every 30 seconds. */
  runSilenceMs: number

  /** Sockets that answer no ping, that close after a time, and whose news of a save leave out its number. */
  bells: { silent: boolean; closeAfterMs: number | null; headWithoutSave: boolean }
}

export function defaultSwitches(): Switches {
  return {
    clockOffsetMs: 0,
    clientFloor: { minimum: null, message: null, how: null },
    tokenLifeS: 3600,
    staleTokens: { times: 0, changed: false, retryAfterS: null },
    tokensWithoutTeam: false,
    pushes: { times: 0 },
    landAfterMs: 0,
    deletedForGood: false,
    indexed: true,
    treePage: 5000,
    listingMost: 50_000,
    listingLag: 0,
    archivePlanning: 0,
    madeFiles: [],
    tagsLag: 0,
    tagsWhole: false,
    boardLag: 0,
    boardRestarts: 0,
    boardPage: 200,
    runSilenceMs: 120_000,
    bells: { silent: false, closeAfterMs: null, headWithoutSave: false },
  }
}
