/*
 * Answers the page's requests about branches, views, restoring and tidying. Many entries are the
 * vault's functions themselves; the rest turn positional arguments into options or fix an option
 * that the page does not choose. Erasing differs from them all: it returns a question, and the
 * work waits in `act`.
 */
import { basename } from 'node:path'
import { plainLine } from '../base/plain-text.ts'
import { firstFew } from '../base/texts.ts'
import type { branchesChannels } from '../channels/branches.ts'
import type { HandlersOf } from '../channels/table.ts'
import { takeObeyedWords } from '../vault/history/files-programs-obey.ts'
import {
  branchesOf,
  cacheLimits,
  createBranch,
  currentBranchOf,
  deleteBranch,
  getPaths,
  obliterateFile,
  onSwitchProgress,
  projectTree,
  pruneOutOfView,
  pushTo,
  restoreAsSave,
  restoreFile,
  restoreVersion,
  setCacheLimits,
  sparseSet,
  switchBranch,
  switchSize,
  tidyProject,
  viewDrift,
  viewOf,
  viewRulesOf,
} from '../vault/index.ts'

/**
 * Limits the names in the question, not the erasing: with 12 paths ten are named at most, and
 * `act` still gets all 12.
 */
const ERASED_SHOWN = 10

export const branchesHandlers = {
  vaultBranches: project => branchesOf(project),
  vaultCurrentBranch: currentBranchOf,
  vaultCreateBranch: createBranch,
  vaultSwitchBranch: async (project, name, options) => {
    const moved = await switchBranch(project, name, undefined, options)
    // The words are collected after a switch that succeeded; a failed one is passed on as it is,
    // and they are left untaken.
    return moved.ok ? { ...moved, obeyed: takeObeyedWords(project) } : moved
  },
  vaultDeleteBranch: deleteBranch,
  vaultPushTo: pushTo,
  vaultViewOf: viewOf,
  // Joins two reads, the rules themselves and what is still on disk in spite of them.
  vaultViewRulesOf: project => ({ ...viewRulesOf(project), stillOnDisk: viewDrift(project).stillOnDisk }),
  vaultSparseSet: (project, mode, entries, force, yes) => sparseSet(project, { mode, entries, force, yes }),
  vaultPruneOutOfView: pruneOutOfView,
  vaultGetPaths: (project, paths, { yes }) => getPaths(project, paths, yes),
  vaultTree: projectTree,
  vaultSwitchSize: (project, save) => switchSize(project, save),
  // The page decides on `dry` alone; `wait` is fixed here.
  vaultTidy: (project, { dry }) => tidyProject(project, { dry, wait: true }),
  vaultRestore: restoreVersion,
  vaultRestoreAsSave: restoreAsSave,
  vaultRestoreFile: (project, file, save) => restoreFile(project, file, save, { savesFirst: true }),
  vaultObliterate: (project, paths) => {
    // File names are put through `plainLine` one by one before they are joined, since they become
    // part of the question's text.
    const what = firstFew(paths.map(plainLine), ERASED_SHOWN)
    const text = `Erase ${what} from every save of ${plainLine(basename(project))}?`
    const detail = 'Nobody gets it back, here or from the cloud. If you did not just ask for this, choose Cancel.'
    return { question: { text, detail, yes: 'Erase for good' }, act: () => obliterateFile(project, paths) }
  },
  vaultCacheLimits: cacheLimits,
  vaultSetCacheLimits: setCacheLimits,
  onVaultSwitchProgress: onSwitchProgress,
} satisfies HandlersOf<typeof branchesChannels>
