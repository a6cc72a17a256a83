import { clearSettledVersions } from './copy/clashes/apply-settling.ts'
import { recordKept } from './copy/clashes/beside/kept-copies.ts'
import { filesMoving } from './copy/clashes/beside/restore-lifted.ts'
import { keepCarriedApart } from './copy/clashes/merging/carried-clashes.ts'
import { removeLeftSidecars } from './copy/clashes/merging/sidecars.ts'
import { takeUpSetAside } from './copy/files/set-aside.ts'
import { takeWayBack } from './copy/moves/branch-switch.ts'
import { putBackTaken } from './copy/moves/taken-files.ts'
import { restorePartialBackups } from './copy/saves/commit/files-in-part.ts'
import { restoreRewound } from './copy/saves/commit/rewound-files.ts'
import { awaitLeftEngine } from './copy/saves/commit/staging-list.ts'
import { keepLeftHome, putBackMovingRules } from './never-share/keep-never-share.ts'
import { putBackHistory, tellEarlierHistory } from './publishing/republish.ts'
import { putBackUnplaced } from './publishing/subproject.ts'
import { VERSIONS_DIR } from './rules/own-folders.ts'
import type { TakeUp } from './turns/left-behind.ts'
import { runtimeOf } from './turns/runtime.ts'

/**
 * What somebody may have left half done in a copy who was killed, or found no room on the disk. Whoever has the copy next
 * takes it up before anything else, in this order.
 */
export const LEFT_HALF_DONE: readonly TakeUp[] = [
  // All else that was noted lies in there.
  { name: 'history', takeUp: putBackHistory },
  { name: 'engine', takeUp: awaitLeftEngine },
  // Before anything compares files: a save in part has only some of their changes in the folder.
  { name: 'files saved in part', takeUp: restorePartialBackups },
  { name: 'files put aside for a save', takeUp: restoreRewound },
  { name: 'never-share rules', takeUp: putBackMovingRules },
  { name: 'files that others open', takeUp: keepLeftHome },
  { name: 'copies kept beside files', takeUp: recordKept },
  // A version shown again without its edits would be written over them.
  { name: 'versions set aside', takeUp: root => takeUpSetAside(root, path => path.startsWith(`${VERSIONS_DIR}/`)) },
  { name: 'versions shown here', takeUp: filesMoving },
  { name: 'versions of settled files', takeUp: clearSettledVersions },
  { name: 'files beside a merge', takeUp: removeLeftSidecars },
  { name: 'folder of a subproject', takeUp: putBackUnplaced },
  // What was unsaved in their places went aside before.
  { name: "another save's files", takeUp: putBackTaken },
  { name: 'edits over those of others', takeUp: root => keepCarriedApart(root, runtimeOf(root)) },
  { name: 'files set aside', takeUp: takeUpSetAside },
  { name: 'branch to return to', takeUp: takeWayBack },
  { name: 'new history', takeUp: tellEarlierHistory },
]
