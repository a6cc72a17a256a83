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
import { request } from './table.ts'

/** The number of the save that a page of the history begins at; null for the newest. */
const first: Mark<number | null> = sent => (sent == null ? null : whole(1, Number.POSITIVE_INFINITY, 1)(sent))
/** The id of the save before a page of the history. */
const anchor: Mark<string | undefined> = sent =>
  typeof sent === 'string' && /^[0-9a-f]{64}$/i.test(sent) ? sent : undefined

/** What the page can ask about saves, and files as they were. */
export const historyChannels = {
  vaultCheckRemote: request('vault:check-remote', [project, numberOrZero]),
  vaultDirty: request('vault:dirty', [project]),
  vaultFileAt: request('vault:file-at', [project, text, text, textIfGiven]),
  vaultFileDiff: request('vault:file-diff', [project, text, textIfGiven, textIfGiven, textIfGiven, numberIfNumber]),
  vaultFileHistory: request('vault:file-history', [project, text]),
  vaultFileSizeAt: request('vault:file-size-at', [project, textOrEmpty, textOrEmpty]),
  vaultFreshness: request('vault:freshness', [project]),
  vaultHistory: request('vault:history', [project, oneOf(['current'], 'all')]),
  vaultHistoryAtTime: request('vault:history-at-time', [project, number]),
  vaultHistoryPage: request('vault:history-page', [project, first, whole(1, 5000, 500), anchor]),
  vaultHistoryTally: request('vault:history-tally', [project, filled(numberOrNull, null)]),
  vaultHistoryWindow: request('vault:history-window', [project, oneOf(['current'], 'all'), whole(1, 1000000, 500)]),
  vaultResolveAuthors: request('vault:resolve-authors', [texts]),
  vaultRevisionBytes: request('vault:revision-bytes', [project, text, textIfGiven]),
  vaultRevisionFileSizes: request('vault:revision-file-sizes', [project, text]),
  vaultVersionDiff: request('vault:version-diff', [project, text, text, textIfGiven]),
}
