import { blockTextQuiet, diffBlocksQuiet } from './copy/saves/commit/stage-blocks.ts'
import { readVerb } from './engine/older-saves.ts'
import { fileAtRevisionQuiet } from './history/files-at-saves/file-at-revision.ts'
import { type FileHistoryOptions, fileHistoryPageQuiet } from './history/files-at-saves/file-history.ts'
import { fileInVersionQuiet } from './history/files-at-saves/file-in-save.ts'
import { getHistoryQuiet, getHistoryWindowQuiet, historyPageQuiet } from './history/history.ts'
import { projectStatusQuiet } from './history/project-status.ts'
import { fileDiffQuiet, versionDiffQuiet } from './history/version-diff.ts'

/*
 * The vault's reads as others call them, which tell of an older save that they met. They are marked as pure, so that a
 * program that needs one of them is built without the others.
 */
export const projectStatus = /* @__PURE__ */ readVerb(projectStatusQuiet)
export const diffBlocks = /* @__PURE__ */ readVerb(diffBlocksQuiet)
export const blockText = /* @__PURE__ */ readVerb(blockTextQuiet)
export const fileDiff = /* @__PURE__ */ readVerb(fileDiffQuiet)
export const fileAtRevision = /* @__PURE__ */ readVerb(fileAtRevisionQuiet)
export const fileInVersion = /* @__PURE__ */ readVerb(fileInVersionQuiet)
export const versionDiff = /* @__PURE__ */ readVerb(versionDiffQuiet)
export const getHistory = /* @__PURE__ */ readVerb(getHistoryQuiet, 'list')
export const getHistoryWindow = /* @__PURE__ */ readVerb(getHistoryWindowQuiet, 'list')
export const historyPage = /* @__PURE__ */ readVerb(historyPageQuiet, 'list')
export const fileHistoryPage = /* @__PURE__ */ readVerb(fileHistoryPageQuiet, 'list')
export const fileHistory = /* @__PURE__ */ readVerb(
  async (root: string, file: string, options?: FileHistoryOptions) =>
    (await fileHistoryPageQuiet(root, file, options)).entries,
  'list',
)
