/*
 * Ties the page's search channels to the search service. Many entries are the service's own
 * functions; the others hand on the person, the shell or a way to restart, or turn a failure into
 * an answer with `error`. The desktop is passed in once, when the handlers are made.
 */
import { searchChannels } from '../channels/search.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { benchAccessMethods } from '../vornide/bench-access.ts'
import { quickSearch } from '../vornide/find-files.ts'
import { allowFolders, allowFullDisk, declineAccess, searchAccessNow } from '../vornide/macos-access.ts'
import { applyScope } from '../vornide/service/apply-scope.ts'
import {
  buildHobnarlIndex,
  getContentState,
  getHobnarlStatus,
  installContentIndex,
  removeContentIndex,
} from '../vornide/service/content-index.ts'
import { getTypeCensus, getTypeCensusUnder } from '../vornide/service/count-file-types.ts'
import { findInFiles } from '../vornide/service/find-in-files.ts'
import { repairSearchEngine, resetSearchEngine } from '../vornide/service/repair-and-reset.ts'
import { vornideStatus, vornideStatusTold } from '../vornide/service/vornide-status.ts'

export const searchHandlers = (desktop: Pick<Desktop, 'shell' | 'relaunch' | 'exit'>) =>
  ({
    repairSearchEngine,
    resetSearchEngine,
    // The restart is handed over as a callback, so `applyScope` decides whether and when it
    // happens.
    applyScope: scope =>
      applyScope(scope, () => {
        // The new start has to be requested first, because nothing runs any more after `exit`.
        desktop.relaunch()
        desktop.exit(0)
      }),
    getVornideStatus: vornideStatus,
    quickSearch,
    benchAccess: benchAccessMethods,
    // Partial results go to the person who asked and carry their query, so late ones can be told
    // from those of a newer search.
    findInFiles: (person, query, options) =>
      findInFiles(query, options, partial => person.tell(searchChannels.onHobnarlPartial, { query, ...partial })),
    getHobnarlStatus,
    buildHobnarlIndex,
    typeCensus: getTypeCensus,
    // Without a folder there is nothing to count, and the answer is null.
    typeCensusUnder: async (folder, skip) => (folder ? getTypeCensusUnder(folder, skip) : null),
    getContentState,
    // As the second argument of `then`, `failed` catches only what the installation throws. The
    // page gets either `status` or `error`.
    installContentIndex: () => installContentIndex().then(status => ({ status }), failed),
    removeContentIndex: () => removeContentIndex().catch(failed),
    searchAccess: () => searchAccessNow(),
    searchAccessFullDisk: () => allowFullDisk(desktop.shell),
    searchAccessFolders: person => allowFolders(person),
    searchAccessDecline: () => declineAccess(),
    onVornideStatus: vornideStatusTold,
    // The page may listen; nobody has ever told it anything here.
    onHobnarlStatus: () => {},
  }) satisfies HandlersOf<typeof searchChannels>

/**
 * Passes on the message alone, without the stack. It may stand below its users because they read
 * it only when a handler runs.
 */
const failed = (error: Error) => ({ error: error.message })
