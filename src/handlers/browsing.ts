import type { browsingChannels, folderWatchChannels } from '../channels/browsing.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { browseDir, browseTree } from '../vornide/folders/browse-tree.ts'
import { listDrives } from '../vornide/folders/drives.ts'
import { childWeights, listDir } from '../vornide/folders/list-dir.ts'
import { recentFiles } from '../vornide/folders/recent-files.ts'
import { systemHealth } from '../vornide/folders/system-health.ts'
import { userFolders } from '../vornide/folders/user-folders.ts'
import { unwatchDir, watchDir } from '../vornide/folders/watch-dir.ts'
import { getAccessConfig, setAccessConfig } from '../vornide/service/access-switches.ts'

export const browsingHandlers = ({ facts, shell }: Pick<Desktop, 'facts' | 'shell'>) =>
  ({
    accessGet: getAccessConfig,
    accessSet: setAccessConfig,
    listDrives,
    browseDir,
    browseTree,
    listDir,
    userFolders: () => userFolders(facts),
    systemHealth: () => systemHealth(facts),
    recentFiles: () => recentFiles(shell),
    vaultChildWeights: childWeights,
  }) satisfies HandlersOf<typeof browsingChannels>

export const folderWatchHandlers = {
  start: (person, folder) => watchDir(folder, person),
  stop: unwatchDir,
} satisfies HandlersOf<typeof folderWatchChannels>
