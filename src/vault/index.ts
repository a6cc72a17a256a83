// The vault's flat public surface: names only, each from the file that owns it. It is what programs with a vault are offered,
// and not what ours use of it.

export { AUTHOR_DOMAIN, authorAccountId, makerWord } from '../base/author-line.ts'
export { waitMs } from '../base/durations.ts'
export { ALREADY_RUNNING } from '../base/one-at-a-time.ts'
export { parseSize } from '../base/sizes.ts'
export {
  AGENT_SESSION_NAME,
  agentLabel,
  agentName,
  agentStable,
  presenceSessionOf,
  sameAgent,
  sessionKeyOf,
} from '../install/agent-names.ts'
export {
  authorLine,
  authorName,
  identityIds,
  isMineAuthor,
  myAddresses,
  myIdentityIds,
  whoAmI,
} from '../install/author.ts'
export { AI_KEYS, aiTag, detectedAgent, tagSession } from '../install/detected-agent.ts'
export { keptAgentNumber, noteAgentNumbers } from '../install/kept-agent-numbers.ts'
export { machineId } from '../install/machine-id.ts'
export {
  ACTION_SCRIPT_MAX,
  actionScriptOf,
  actionScriptPath,
  projectActionRead,
  projectActionSave,
  projectActionsList,
} from './actions/action-files.ts'
export {
  actionSecretSet,
  actionSecrets,
  actionSecretUnset,
  secretNameRefusal,
} from './actions/action-secrets.ts'
export { runnerRunOne } from './actions/carry-out-run.ts'
export { runnerClaim, runnerFinish } from './actions/run-claim.ts'
export {
  runnerResume,
  runnerStart,
  runnerStatus,
  runnerStop,
  runnerTeamShown,
} from './actions/runner.ts'
export { runnerMachine } from './actions/runner-machine.ts'
export { projectRunLog, projectRunsAll, projectSaveRunLog, projectSaveRuns, runsOfProject } from './actions/runs.ts'
export { projectActionApprove, projectActionStart } from './actions/start-action.ts'
export { agentRun, agentSay, agentSessions } from './agents/agents-at-work.ts'
export { hookAnswer, runHookCommand } from './agents/hook-answer.ts'
export { hooksInfo, hooksInstall, hooksRemove, hooksSwitch } from './agents/hooks.ts'
export {
  chooseMcp,
  maybeAutoInstallMcp,
  mcpStates,
  setMcpAutoConnect,
  takeMcpConnectedNow,
} from './agents/mcp-entries.ts'
export { hookAskCount, hookRing } from './agents/news-feed.ts'
export { BOARD_START_POSTS } from './agents/start-news.ts'
export { accountApi } from './cloud/account-api.ts'
export { resolveAuthors } from './cloud/account-names.ts'
export { accountSummary } from './cloud/account-summary.ts'
export { doorbellRestartDelay, nextDoorbellFailures } from './cloud/bell-connection.ts'
export { setUploadTokenSource, uploadToken } from './cloud/credential.ts'
export {
  notOnItHow,
  notOnItWords,
  REMOTE_GONE,
  REMOTE_GONE_WORDS,
  remoteGoneHow,
  SIGNED_OUT,
  SIGNED_OUT_WORDS,
  signedOutHow,
  UNREACHABLE,
  VAULT_BUSY,
} from './cloud/no-cloud-words.ts'
export {
  isRegion,
  REGION_FIXED,
  REGION_LABEL,
  REGIONS,
  regionFixedWords,
  regionRefusal,
  regionWords,
} from './cloud/regions.ts'
export { NOT_ADMIN, NOT_ADMIN_NO_LINK, notAdminRefusal } from './cloud/share-links.ts'
export { checkSignIn, signInRefused } from './cloud/vault-tokens.ts'
export { besideNameFor } from './copy/clashes/beside/free-names.ts'
export { heldOutOfSaves } from './copy/clashes/beside/held-out-of-saves.ts'
export { readSuperposed, recordRefusals } from './copy/clashes/beside/superposition-record.ts'
export { swapSuperposition } from './copy/clashes/beside/swap.ts'
export { swapOwnAfterTransfer } from './copy/clashes/beside/swaps-after-run.ts'
export { superposedClashes } from './copy/clashes/clash-history.ts'
export { wholeFileConflict } from './copy/clashes/merging/conflict-markers.ts'
export { superposeClash } from './copy/clashes/merging/superpose-clash.ts'
export { mergeWaitsForPerson, waitingMerge } from './copy/clashes/merging/waiting-merge.ts'
export {
  clashesWaiting,
  SUPERPOSED_NOTICE,
  superpositionsLabelled,
  superpositionsOf,
} from './copy/clashes/open-clashes.ts'
export { abortMerge, resolveConflict } from './copy/clashes/resolve-conflict.ts'
export { settleSuperposition } from './copy/clashes/settle.ts'
export { SETTLE_CHOICES, settleChoiceOf } from './copy/clashes/settle-choice.ts'
export { resolveThree } from './copy/clashes/three-way-view.ts'
export { setAsideWords } from './copy/files/set-aside.ts'
export { deleteBranch } from './copy/moves/branch-delete.ts'
export { mergeBranch } from './copy/moves/branch-merge.ts'
export { switchBranch } from './copy/moves/branch-switch.ts'
export { pushToFiles } from './copy/moves/files-to-push.ts'
export { getFiles } from './copy/moves/get-files-out.ts'
export { obliterateFile } from './copy/moves/obliterate.ts'
export { obliterateNothingDone, obliterateTold, stayedWhere } from './copy/moves/obliterate-report.ts'
export { syncNow } from './copy/moves/pull.ts'
export { pushTo } from './copy/moves/push-to-branch.ts'
export { restoreAsSave } from './copy/moves/restore-as-save.ts'
export { restoreFile } from './copy/moves/restore-file.ts'
export { restoreFolder } from './copy/moves/restore-folder.ts'
export { restoreLastSaved } from './copy/moves/restore-last-saved.ts'
export { restoreVersion } from './copy/moves/restore-save.ts'
export { settleFirstPush } from './copy/moves/settle-first.ts'
export { copyHolds, takeDownload } from './copy/moves/take-download.ts'
export { tidyProject } from './copy/moves/tidy.ts'
export { saveNow } from './copy/saves/asked-saves.ts'
export { catchUp } from './copy/saves/catch-up.ts'
export { commitRefusal, refusalLine } from './copy/saves/commit/commit-refusal.ts'
export { restorePartialBackups } from './copy/saves/commit/files-in-part.ts'
export { heldBackWords } from './copy/saves/commit/held-back.ts'
export { globRegex } from './copy/saves/commit/named-changes.ts'
export { neverShareVerdict } from './copy/saves/commit/never-share-verdict.ts'
export {
  addToTree,
  BYTES_PER_SAVE,
  FILES_PER_SAVE,
  planSaveParts,
  stagedTreeReader,
  treeOf,
} from './copy/saves/commit/save-parts.ts'
export { stagePick } from './copy/saves/commit/stage-blocks.ts'
export { readParts, readPick, stagedChanges, stagePaths, unstagePaths } from './copy/saves/commit/staging-list.ts'
export { commitPaths } from './copy/saves/commit-paths.ts'
export { MASS_DELETE_ANY, MASS_DELETE_SOME } from './copy/saves/mass-delete.ts'
export { howItStands } from './copy/standing/how-it-stands.ts'
export { setAutoPush } from './copy/transfer/auto-push.ts'
export { bringBackNow, pushNow } from './copy/transfer/push-now.ts'
export { noteVerdictRing, waitForVerdict } from './copy/transfer/push-verdict.ts'
export { changeView } from './copy/view/change-view.ts'
export { getPaths } from './copy/view/get-paths.ts'
export { pruneOutOfView } from './copy/view/prune-out-of-view.ts'
export { sparseSet } from './copy/view/sparse-set.ts'
export { viewDrift, viewUnmatched } from './copy/view/view-drift.ts'
export { intersectionRules, viewChangeOf } from './copy/view/view-judgement.ts'
export {
  DOWNLOAD_LIMIT_DEFAULT,
  downloadLimitGet,
  downloadLimitSet,
  downloadVerdict,
  unknownSizeFloor,
  unknownSizeVerdict,
} from './downloads/download-limit.ts'
export { keptWeight, switchSize } from './downloads/download-weight.ts'
export { dropPartialDownload, partialClone, partialDownloads, setAsideIn } from './downloads/partial-downloads.ts'
export { keepPieceIndex } from './downloads/piece-index.ts'
export { addedInStatus, stagedEntries, stagedFiles } from './engine/copy-status.ts'
export { staleTokenRetry } from './engine/engine-run.ts'
export { kelmBinaryPath } from './engine/find-kelm.ts'
export { freeSpacePathFor } from './engine/free-space.ts'
export {
  detailSaid,
  OLDER_COPY_STEP,
  OLDER_COPY_WORDS,
  OLDER_FORMAT_WORDS,
  OLDER_LIST_WORDS,
  OlderSaveError,
  olderFormatIn,
} from './engine/older-saves.ts'
export { readViewSync } from './engine/output/sync-output.ts'
export { remoteGoneWords, STALE_TOKEN } from './engine/output/why-stopped.ts'
export { stagedDeletions, stagedFileCount } from './engine/stage.ts'
export { stopVault } from './engine/stopping.ts'
export { onTransferLine, onTransfers, transfersActive } from './engine/transfers.ts'
export { onTreeChanged } from './engine/tree-changes.ts'
export { vaultBaseFor, vaultRemoteRefusal } from './engine/vault-address.ts'
export {
  DOT,
  DOT_KELM,
  fileSystemIgnoresCase,
  hasDot,
  linkIdsPath,
  projectsPath,
  vaultDir,
} from './engine/vault-paths.ts'
export { verbIndex } from './engine/verbs.ts'
export { addFolder } from './folders/add-folder.ts'
export { addToProject, projectFromPaths } from './folders/add-to-project.ts'
export { createProject } from './folders/create-project.ts'
export { setFirstVersionMessage } from './folders/first-save.ts'
export { rootReachable } from './folders/folder-refusal.ts'
export { listFiles, projectTree } from './folders/list-files.ts'
export { relocateProject } from './folders/move-project.ts'
export { getProjectsState } from './folders/projects-state.ts'
export { removeProject } from './folders/remove-project.ts'
export { renameProject } from './folders/rename-project.ts'
export { setAutoVersion, setIdleThreshold } from './folders/switch-automatic-saves.ts'
export { branchesOf, createBranch, currentBranchOf } from './history/branches.ts'
export { projectFreshness } from './history/cloud-status.ts'
export { DIFF_PAGE } from './history/diff-cache.ts'
export { warmHistory } from './history/files-at-saves/file-at-revision.ts'
export { fileSizeAt } from './history/files-at-saves/file-in-save.ts'
export { commitFilesAt, fileAtRev } from './history/files-at-saves/files-in-cloud.ts'
export { cacheLimits, setCacheLimits } from './history/files-at-saves/old-files-cache.ts'
export {
  atSaveOf,
  atSavePath,
  fileAtStreams,
  STREAM_AT_BYTES,
  saveFolder,
  signedFileUrl,
  streamKey,
} from './history/files-at-saves/stream-from-cloud.ts'
export { historyTally, saveAtTime } from './history/history.ts'
export { HISTORY_MOST } from './history/history-cache.ts'
export { chainBroken } from './history/history-rows.ts'
export { refreshIncoming } from './history/incoming.ts'
export { ensureNumberIndex } from './history/number-index.ts'
export { outgoing, unsentRange } from './history/outgoing.ts'
export { saveCount, vaultPosition } from './history/position.ts'
export { unsavedOf } from './history/project-status.ts'
export { saveAt } from './history/save-named.ts'
export { revisionBytes, revisionFileSizes } from './history/save-sizes.ts'
export { savesHeld } from './history/saves-here.ts'
export { viewOf, viewRulesOf, viewVerdict } from './history/view-rules-file.ts'
export { ignoreRulesOf, setIgnoreRules } from './never-share/edit-never-share.ts'
export { neverSharedTest } from './never-share/is-never-shared.ts'
export { lockEssentials, lockedBody } from './never-share/lock-block.ts'
export { movingCopy } from './never-share/moving-copy.ts'
export { DOT_IGNORE } from './never-share/never-share-list.ts'
export { suggestIgnorePreset } from './never-share/suggest-preset.ts'
export { isHarnessId as hookClient } from './plovertack/harness.ts'
export { hookDeadline as hookCommandDeadline } from './plovertack/hook-time-limits.ts'
export { myRung, projectPeople, projectProtect, RUNG_KEPT_MS } from './projects/access.ts'
export { getShareInfo } from './projects/cloud-address.ts'
export { projectTeamOf } from './projects/hosted-project.ts'
export { markOpened, rememberTab } from './projects/last-opened.ts'
export { defaultHome, receiveParentFor } from './projects/new-project-folder.ts'
export { setProjectIcon, setProjectIconSeed } from './projects/project-icon.ts'
export { addProjectLink, projectLinks, removeProjectLink } from './projects/project-links.ts'
export { copyOfPath } from './projects/project-of-path.ts'
export {
  ASKED_SIGNIN_ENDED,
  heldForAsker,
  lastPushOf,
  nextLastPush,
  onPushVerdict,
  takeVerdicts,
} from './projects/push-records.ts'
export { repoIdOf } from './projects/repo-id.ts'
export { addFromLink, rememberedLink } from './publishing/add-from-link.ts'
export { bundleClone } from './publishing/bundle-clone.ts'
export { bundleCreate } from './publishing/bundle-create.ts'
export { bundleWalk } from './publishing/bundle-history.ts'
export { bundleListHeads, bundleVerify } from './publishing/bundle-verify.ts'
export { installFromVault } from './publishing/clone-by-name.ts'
export { deleteFromVault, restoreFromVault } from './publishing/delete-cloud-copy.ts'
export { offloadRefusal, uninstallLocal } from './publishing/delete-local-copy.ts'
export { disconnectFromCloud } from './publishing/disconnect.ts'
export { archiveLink, archiveProject } from './publishing/download-archive.ts'
export { projectExport } from './publishing/export-tags-and-threads.ts'
export { previewLink } from './publishing/preview-link.ts'
export { publishToHosted, publishToVault } from './publishing/publish.ts'
export { republishFresh } from './publishing/republish.ts'
export { createSubproject } from './publishing/subproject.ts'
export { placementNames, setHome } from './publishing/team-and-region.ts'
export { hostedAccess, setVisibility } from './publishing/visibility.ts'
export {
  blockText,
  diffBlocks,
  fileAtRevision,
  fileDiff,
  fileHistory,
  fileHistoryPage,
  fileInVersion,
  getHistory,
  getHistoryWindow,
  historyPage,
  projectStatus,
  versionDiff,
} from './read-verbs.ts'
export { resumeProjects } from './resume-projects.ts'
export { parseAction, problemLine, RUNS_ON, RUNS_ON_DEFAULT } from './rules/action-definition.ts'
export { ACTION_EXT, ACTIONS_DIR } from './rules/action-types.ts'
export { ignorePresets, withEssentials } from './rules/never-share-presets.ts'
export { isEssentialPath, isSecretPath, lockedRulesOf } from './rules/never-share-rules.ts'
export { SUPERPOSED_FILE, VERSIONS_DIR } from './rules/own-folders.ts'
export { viewLinesFor, viewLinesForEntries, viewRulesFor } from './rules/view-lines.ts'
export { linkToService, serviceLinkState } from './service/app-link.ts'
export { appTeamBellsHeld, boardBellsHeld } from './service/board-bells.ts'
export { onCopyMovedElsewhere } from './service/changed-elsewhere.ts'
export { serviceRun } from './service/run-service.ts'
export { areaOf, workFor } from './service/say-presence.ts'
export { engineStamp } from './service/service-age.ts'
export { pushQueued, rearmAtStart } from './service/service-push.ts'
export { serviceStart, serviceStatus, serviceStop } from './service/service-start.ts'
export { serviceRescan } from './service-calls/ask-service.ts'
export { onAgentsChanged, onUiAsk, showInApp, uiAnswer } from './service-calls/show-in-app.ts'
export { startVault } from './start.ts'
export { projectSaveTags, savesNamed, setProjectTags, tagDefaults } from './tags/put-tags.ts'
export {
  filterProjectTags,
  pathTags,
  projectHiddenTags,
  projectParentCounts,
  projectTagCounts,
  projectTagMarks,
  refreshProjectTags,
} from './tags/read-tags.ts'
export { changeProjectPins, onPinsChanged, pinsChangeOf, projectPins } from './tags/save-pins.ts'
export { drainSaveTags, projectStickyTags } from './tags/sticky-tags.ts'
export { projectTagColour } from './tags/tag-colours.ts'
export { sendWaitingTags } from './tags/tag-outbox.ts'
export { expandTagTargets } from './tags/tag-paths.ts'
export { boardConcerns, THREAD_PINS, threadEntryGone } from './team/board-records.ts'
export {
  teamThreadClock,
  teamThreadDelete,
  teamThreadPin,
  teamThreadRemove,
  threadClock,
  threadDelete,
  threadPin,
  threadRemove,
} from './team/change-posts.ts'
export { projectClaim, projectClaims } from './team/claims.ts'
export { applyThreadRing } from './team/kept-threads.ts'
export { projectSeen } from './team/last-seen.ts'
export { newsFirstFor, setNewsFirst } from './team/news-first.ts'
export { claimLine } from './team/news-lines.ts'
export { drainThreadSpool, pendingThreadCalls } from './team/outbox.ts'
export { teamThreadBy, threadBy } from './team/posts-by-author.ts'
export { projectPresence } from './team/presence.ts'
export { projectSince } from './team/since.ts'
export { boardDirOf, boardOfProject, boardOfTeam } from './team/team-board.ts'
export { projectSwarmRule, setSwarmOfProject, setTeamRules, swarmOfProject, teamRules } from './team/team-rules.ts'
export {
  projectThreads,
  projectThreadsKept,
  teamThreadRead,
  teamThreads,
  teamThreadsKept,
  threadRead,
} from './team/thread-read.ts'
export { threadWait } from './team/thread-wait.ts'
export { teamThreadWrite, threadWrite } from './team/thread-write.ts'
export { watchProject } from './team/watch-project.ts'
export { onPublishProgress, onPushProgress, onSwitchProgress } from './turns/progress.ts'
export { debugRoot } from './watching/folder-watch.ts'
export { followOnOpen, syncOnRing } from './watching/project-bells.ts'
export { pushRetryAfter } from './watching/retry-pushes.ts'
