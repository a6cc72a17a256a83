import { needActionsAllowed } from './actions/ask-before-push.ts'
import { liftSwaps } from './copy/clashes/beside/lift-swaps.ts'
import { restoreSwaps, superposedAfterTransfer } from './copy/clashes/beside/swaps-after-run.ts'
import { noteSaveOfFiles, setLeftoversAside, trustHistory } from './copy/files/restored-history.ts'
import { restoreRewound } from './copy/saves/commit/rewound-files.ts'
import { pendingRevision } from './copy/transfer/accepted-push.ts'
import { keepEveryRecord, recordBeforeMerge } from './copy/transfer/record-through-merge.ts'
import { piecesAfterRun } from './downloads/piece-index.ts'
import { type AroundRun, aroundStep, type EngineRun, HISTORY_MOVED } from './engine/engine-run.ts'
import { syncRun } from './engine/output/sync-output.ts'
import { merges, movesFiles } from './engine/verbs.ts'
import { afterLinksMoved, filesFromLinks } from './history/files-from-links.ts'
import { noteObeyed, saveBefore } from './history/files-programs-obey.ts'
import { renewNeverShare } from './history/never-share-of-save.ts'
import { forgetFollowing, markSynced } from './history/synced-mark.ts'
import { heedAgreedRules } from './never-share/agreed-rules.ts'
import { guardHistory } from './never-share/guard-history.ts'
import { keepingHome, keepNeverShare } from './never-share/keep-never-share.ts'
import { neverShareLines } from './never-share/never-share-list.ts'
import { keepSecretsOut, keepsSecretsOut } from './never-share/nothing-preset.ts'
import { afterLinkedPush, linksAfterTransfer } from './projects/project-links.ts'
import { markOwnHistory, needSameHistory } from './projects/strange-history.ts'
import { putBackUnplaced } from './publishing/subproject.ts'
import { stickyTagsAfterSave } from './tags/sticky-tags.ts'
import { tagsAfterTransfer } from './team/tags-after-transfer.ts'

const onlineRun =
  (...verbs: string[]) =>
  (run: EngineRun) =>
    !run.offline && verbs.includes(run.verb)

const sends = (run: EngineRun) => onlineRun('push')(run) || (onlineRun('branch')(run) && run.sub === 'push')

/** What keeps at home, after a run, what the list before it did. */
const keepHome = new WeakMap<EngineRun, ReturnType<typeof keepingHome>>()

/** What happens around engine runs, in this order. */
export const AROUND_ENGINE_RUNS: readonly AroundRun[] = [
  { name: 'same history', concerns: run => sends(run) || (!run.offline && movesFiles(run)), before: needSameHistory },
  { name: 'actions that run here', concerns: sends, before: needActionsAllowed },
  // Before anything takes the list away that is shown here.
  aroundStep({
    name: 'own list',
    concerns: movesFiles,
    before: async run => {
      await heedAgreedRules(run.root)
      keepHome.set(run, keepingHome(run.root))
      return neverShareLines(run.root)
    },
    // It may have gone to another save and back. Where it merged, the list has what both sides made of it.
    failed: (run, result, rules) => void (syncRun(result).merged || keepNeverShare(run.root, rules)),
  }),
  { name: 'unplaced folders', concerns: run => run.verb === 'stage', before: run => putBackUnplaced(run.root) },
  {
    name: 'rewound files',
    concerns: run => run.verb === 'stage' || movesFiles(run),
    before: run => restoreRewound(run.root),
  },
  {
    name: 'leftovers',
    concerns: run => run.verb === 'stage' || merges(run),
    before: run => setLeftoversAside(run.root),
    succeeded: run => (merges(run) ? noteSaveOfFiles(run.root) : undefined),
  },
  aroundStep({
    name: 'swaps',
    concerns: movesFiles,
    before: run => liftSwaps(run.root),
    always: (run, lifted) => restoreSwaps(run.root, lifted),
  }),
  aroundStep({
    name: 'secrets',
    concerns: movesFiles,
    before: run => keepsSecretsOut(run.root),
    always: (run, kept) => (kept ? keepSecretsOut(run.root) : undefined),
  }),
  aroundStep({
    name: 'superposition record',
    concerns: merges,
    before: recordBeforeMerge,
    succeeded: (run, _, before) => keepEveryRecord(run.root, before),
  }),
  aroundStep({
    name: 'never-share list',
    concerns: run => movesFiles(run) || run.verb === 'clone',
    before: run => run.verb !== 'clone' && keepsSecretsOut(run.root),
    succeeded: async (run, _, secretsStay) => void (await renewNeverShare(run.copy, secretsStay)),
  }),
  aroundStep({
    name: 'obeyed files',
    concerns: movesFiles,
    before: run => saveBefore(run.root),
    succeeded: (run, result, before) => (syncRun(result).alreadyThere ? undefined : noteObeyed(run.root, before)),
  }),
  { name: 'synced mark', concerns: merges, succeeded: markSynced, failed: forgetFollowing },
  { name: 'linked push', concerns: onlineRun('push'), succeeded: run => afterLinkedPush(run.copy) },
  {
    name: 'links',
    concerns: onlineRun('sync', 'clone'),
    succeeded: (run, result) => linksAfterTransfer(run.copy, result.out),
  },
  aroundStep({
    name: 'files from links',
    concerns: run => movesFiles(run) || (run.verb === 'link' && run.sub === 'remove'),
    before: run => filesFromLinks(run.root),
    succeeded: (run, result, before) => afterLinksMoved(run.root, before, syncRun(result).alreadyThere),
  }),
  {
    name: 'own history',
    concerns: ({ verb, sub }) => verb === 'clone' || (verb === 'repository' && /^(create|rekey)$/.test(sub)),
    succeeded: ({ copy }) => {
      markOwnHistory(copy)
      trustHistory(copy)
      guardHistory(copy)
    },
  },
  { name: 'tags', concerns: onlineRun('sync', 'clone', 'push'), succeeded: tagsAfterTransfer },
  {
    name: 'own versions',
    concerns: onlineRun('sync', 'clone'),
    succeeded: run => superposedAfterTransfer(run.copy, pendingRevision(run.copy)),
  },
  // Last of those that bring another list: the version of it that is shown here may come from others, too.
  {
    name: 'files that others open',
    concerns: movesFiles,
    succeeded: run => keepHome.get(run)?.(),
    failed: run => keepHome.get(run)?.(),
  },
  HISTORY_MOVED,
  {
    name: 'words on every save',
    concerns: ({ verb, sub }) => verb === 'commit' || (verb === 'branch' && sub === 'merge'),
    succeeded: stickyTagsAfterSave,
  },
  { name: 'piece index', concerns: () => true, succeeded: piecesAfterRun },
]
