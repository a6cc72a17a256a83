import {
  filled,
  type Mark,
  number,
  numberIfNumber,
  numberOrNull,
  numberOrZero,
  oneOf,
  project,
  text,
  textIfGiven,
  textOrEmpty,
  texts,
  whole,
} from './marks.ts'
import { looks } from './table.ts'

/** The number of the save that a page of the history begins at; null for the newest. */
const first: Mark<number | null> = sent => (sent == null ? null : whole(1, Number.POSITIVE_INFINITY, 1)(sent))
/** The id of the save before a page of the history. */
const anchor: Mark<string | undefined> = sent =>
  typeof sent === 'string' && /^[0-9a-f]{64}$/i.test(sent) ? sent : undefined

/** What the page can ask about saves, and files as they were. */
export const historyChannels = {
  vaultCheckRemote: looks('vault:check-remote', [project, numberOrZero]),
  vaultDirty: looks('vault:dirty', [project]),
  vaultFileAt: looks('vault:file-at', [project, text, text, textIfGiven]),
  vaultFileDiff: looks('vault:file-diff', [project, text, textIfGiven, textIfGiven, textIfGiven, numberIfNumber]),
  vaultFileHistory: looks('vault:file-history', [project, text]),
  vaultFileSizeAt: looks('vault:file-size-at', [project, textOrEmpty, textOrEmpty]),
  vaultFreshness: looks('vault:freshness', [project]),
  vaultHistory: looks('vault:history', [project, oneOf(['current'], 'all')]),
  vaultHistoryAtTime: looks('vault:history-at-time', [project, number]),
  vaultHistoryPage: looks('vault:history-page', [project, first, whole(1, 5000, 500), anchor]),
  vaultHistoryTally: looks('vault:history-tally', [project, filled(numberOrNull, null)]),
  vaultHistoryWindow: looks('vault:history-window', [project, oneOf(['current'], 'all'), whole(1, 1000000, 500)]),
  vaultResolveAuthors: looks('vault:resolve-authors', [texts]),
  vaultRevisionBytes: looks('vault:revision-bytes', [project, text, textIfGiven]),
  vaultRevisionFileSizes: looks('vault:revision-file-sizes', [project, text]),
  vaultVersionDiff: looks('vault:version-diff', [project, text, text, textIfGiven]),
}
