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
import { push, request } from './table.ts'

/** Which paths are in view, in the order of the page's list. */
const viewEntries: Mark<{ path: string; inView: boolean }[]> = sent =>
  list(sent).map(entry => ({ path: textOrEmpty(record(entry).path), inView: Boolean(record(entry).inView) }))
/** What is no list is no empty one either, which would stand for everything. */
const paths: Mark<string[]> = sent => {
  if (sent != null && !Array.isArray(sent)) throw new Error('the paths are no list')
  return texts(sent)
}

/** What the page can ask about branches, views, bringing back. */
export const branchesChannels = {
  vaultBranches: request('vault:branches', [project]),
  vaultCacheLimits: request('vault:cache-limits', []),
  vaultCreateBranch: request('vault:create-branch', [project, textOrEmpty]),
  vaultCurrentBranch: request('vault:current-branch', [project]),
  vaultDeleteBranch: request('vault:delete-branch', [project, textOrEmpty]),
  vaultGetPaths: request('vault:get-paths', [project, paths, options({ yes: flag })]),
  vaultObliterate: request('vault:obliterate', [project, texts]),
  vaultPruneOutOfView: request('vault:prune-out-of-view', [project, early(flag)]),
  vaultPushTo: request('vault:push-to', [
    project,
    text,
    options({ only: textsIfList, message: textIfText, revert: flag }),
  ]),
  vaultRestore: request('vault:restore', [project, text]),
  vaultRestoreAsSave: request('vault:restore-as-save', [project, text]),
  vaultRestoreFile: request('vault:restore-file', [project, text, text]),
  vaultSetCacheLimits: request('vault:set-cache-limits', [record]),
  vaultSparseSet: request('vault:sparse-set', [
    project,
    oneOf(['keep', 'exclude', 'whole'], 'whole'),
    viewEntries,
    flag,
    flag,
  ]),
  vaultSwitchBranch: request('vault:switch-branch', [project, textOrEmpty, options({ yes: flag })]),
  vaultSwitchSize: request('vault:switch-size', [project, text]),
  vaultTidy: request('vault:tidy', [project, options({ dry: flag })]),
  vaultTree: request('vault:tree', [project]),
  vaultViewOf: request('vault:view-of', [project]),
  vaultViewRulesOf: request('vault:view-rules-of', [project]),
  onVaultSwitchProgress: push('vault:switch-progress', { armedBy: 'vault:switch-progress-subscribe' }),
}
