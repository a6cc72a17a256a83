/*
 * Ties each name that the page can call to a channel and to the marks that shape its arguments.
 * `register` runs those marks from left to right over what was sent, so their order has to be the
 * order of the handler's parameters. A mark that throws ends the call before the handler runs,
 * while a lenient one falls back, as an unknown mode for `vaultSparseSet` becomes 'whole'. The
 * progress push joins its listeners only once a page has called its `armedBy` channel.
 */
import {
  early,
  flag,
  list,
  type Mark,
  oneOf,
  options,
  project,
  record,
  text,
  textIfText,
  textOrEmpty,
  texts,
  textsIfList,
} from './marks.ts'
import { asks, changes, looks, push } from './table.ts'

/** Which paths are in view, in the order of the page's list. */
const viewEntries: Mark<{ path: string; inView: boolean }[]> = sent =>
  list(sent).map(entry => ({ path: textOrEmpty(record(entry).path), inView: Boolean(record(entry).inView) }))
/** What is no list is no empty one either, which would stand for everything. */
const paths: Mark<string[]> = sent => {
  // Null and undefined get past this check, so naming no paths at all is allowed, but a lone text
  // such as 'art/a.png' throws instead of being taken for a list. Entries are not refused by type:
  // ['a', 3] goes on as ['a', '3'].
  if (sent != null && !Array.isArray(sent)) throw new Error('the paths are no list')
  return texts(sent)
}

/** What the page can ask about branches, views, bringing back. */
export const branchesChannels = {
  vaultBranches: looks('vault:branches', [project]),
  vaultCacheLimits: looks('vault:cache-limits', []),
  vaultCreateBranch: changes('vault:create-branch', [project, textOrEmpty]),
  vaultCurrentBranch: looks('vault:current-branch', [project]),
  vaultDeleteBranch: changes('vault:delete-branch', [project, textOrEmpty]),
  vaultGetPaths: changes('vault:get-paths', [project, paths, options({ yes: flag })]),
  vaultObliterate: asks('vault:obliterate', [project, texts]),
  vaultPruneOutOfView: changes('vault:prune-out-of-view', [project, early(flag)]),
  vaultPushTo: changes('vault:push-to', [
    project,
    text,
    options({ only: textsIfList, message: textIfText, revert: flag }),
  ]),
  vaultRestore: changes('vault:restore', [project, text]),
  vaultRestoreAsSave: changes('vault:restore-as-save', [project, text]),
  vaultRestoreFile: changes('vault:restore-file', [project, text, text]),
  vaultSetCacheLimits: changes('vault:set-cache-limits', [record]),
  vaultSparseSet: changes('vault:sparse-set', [
    project,
    oneOf(['keep', 'exclude', 'whole'], 'whole'),
    viewEntries,
    flag,
    flag,
  ]),
  vaultSwitchBranch: changes('vault:switch-branch', [project, textOrEmpty, options({ yes: flag })]),
  vaultSwitchSize: looks('vault:switch-size', [project, text]),
  vaultTidy: changes('vault:tidy', [project, options({ dry: flag })]),
  vaultTree: looks('vault:tree', [project]),
  vaultViewOf: looks('vault:view-of', [project]),
  vaultViewRulesOf: looks('vault:view-rules-of', [project]),
  onVaultSwitchProgress: push('vault:switch-progress', { armedBy: 'vault:switch-progress-subscribe' }),
}
