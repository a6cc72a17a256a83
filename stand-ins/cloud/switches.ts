/** What tests may force. Without a test nothing ever changes these values. */
export type Switches = {
  clockOffsetMs: number
  tokenLifeS: number
  /** The next so many uses of a scoped token are refused as stale. */
  staleTokens: { times: number; changed: boolean; retryAfterS: number | null }
  tokensWithoutTeam: boolean
}

export function defaultSwitches(): Switches {
  return {
    clockOffsetMs: 0,
    tokenLifeS: 3600,
    staleTokens: { times: 0, changed: false, retryAfterS: null },
    tokensWithoutTeam: false,
  }
}
