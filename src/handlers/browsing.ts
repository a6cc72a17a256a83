/*
 * Answers the page's requests to look through folders and drives, and starts and stops the
 * watching of a folder. Most calls go directly to the folder functions, some with the desktop's
 * `facts` or `shell` added. A listing marked `unasked` is also filtered by the rules for what is
 * never shared.
 */
import { relative, sep } from 'node:path'
import type { browsingChannels, folderWatchChannels } from '../channels/browsing.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { copyAround } from '../vault/engine/vault-paths.ts'
import { neverSharedTest } from '../vault/never-share/is-never-shared.ts'
import { browseTree } from '../vornide/folders/browse-tree.ts'
import { listDrives } from '../vornide/folders/drives.ts'
import { browseDir, childWeights, listDir } from '../vornide/folders/list-dir.ts'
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
    browseDir: async (folder, most, options) => {
      // This calls the imported function, not the handler of the same name. `most` applies before
      // the filter, so an unasked page can hold fewer entries than that.
      const page = await browseDir(folder, most, options)
      return options?.unasked ? { ...page, entries: withoutPrivate(folder, page.entries) } : page
    },
    browseTree,
    listDir,
    userFolders: () => userFolders(facts),
    systemHealth: () => systemHealth(facts),
    recentFiles: () => recentFiles(shell),
    vaultChildWeights: childWeights,
  }) satisfies HandlersOf<typeof browsingChannels>

/** What nobody clicked on shows nothing that its person keeps to themself, such as a key, to whoever sees the window. */
function withoutPrivate<Entry extends { path: string; isDir: boolean }>(folder: string, entries: Entry[]): Entry[] {
  // Rules count from the root of the project around the folder. If there is none, the folder
  // itself serves as root.
  const root = copyAround(folder) ?? folder
  const isPrivate = neverSharedTest(root)
  // The test is given paths from the root with forward slashes: on Windows `docs\plan.txt` becomes
  // `docs/plan.txt`. `isDir` goes along because a rule such as `private/` is about folders.
  return entries.filter(({ path, isDir }) => !isPrivate(relative(root, path).split(sep).join('/'), isDir))
}

export const folderWatchHandlers = {
  // The handler gets the person first, while `watchDir` wants the folder first.
  start: (person, folder) => watchDir(folder, person),
  stop: unwatchDir,
} satisfies HandlersOf<typeof folderWatchChannels>
