import type { browsingChannels, folderWatchChannels } from '../channels/browsing.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { browseDir } from '../vornide/folders/browse-dir.ts'
import { browseTree } from '../vornide/folders/browse-tree.ts'
import { userFolders } from '../vornide/folders/user-folders.ts'
import { unwatchDir, watchDir } from '../vornide/folders/watch-dir.ts'

export const browsingHandlers = ({ facts }: Pick<Desktop, 'facts'>) =>
  ({
    browseDir,
    browseTree,
    userFolders: () => userFolders(facts),
  }) satisfies Partial<HandlersOf<typeof browsingChannels>>

export const folderWatchHandlers = {
  start: (person, folder) => watchDir(folder, person),
  stop: unwatchDir,
} satisfies HandlersOf<typeof folderWatchChannels>
