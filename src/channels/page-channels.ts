import { actionsChannels } from './actions.ts'
import { agentsChannels } from './agents.ts'
import { branchesChannels } from './branches.ts'
import { browsingChannels } from './browsing.ts'
import { captureChannels } from './capture.ts'
import { captureLibraryChannels } from './capture-library.ts'
import { filesChannels } from './files.ts'
import { historyChannels } from './history.ts'
import { mainWindowChannels, windowButtonChannels } from './main-window.ts'
import { mediaChannels } from './media.ts'
import { playerChannels } from './player.ts'
import { projectsChannels } from './projects.ts'
import { publishingChannels } from './publishing.ts'
import { savingChannels } from './saving.ts'
import { searchChannels } from './search.ts'
import { lookChannels, settingsChannels } from './settings.ts'
import { shortcutsChannels } from './shortcuts.ts'
import { signInChannels } from './sign-in.ts'
import { teamChannels } from './team.ts'
import { thumbnailsChannels } from './thumbnails.ts'
import { updaterChannels } from './updater.ts'

/** What the page finds in `velloranAPI`. */
export const pageChannels = {
  ...mainWindowChannels,
  ...settingsChannels,
  ...shortcutsChannels,
  ...filesChannels,
  ...projectsChannels,
  ...savingChannels,
  ...historyChannels,
  ...branchesChannels,
  ...publishingChannels,
  ...teamChannels,
  ...signInChannels,
  ...actionsChannels,
  ...agentsChannels,
  ...thumbnailsChannels,
  ...mediaChannels,
  ...captureChannels,
  ...browsingChannels,
  ...searchChannels,
}

/** What it finds there in groups of their own. */
export const groupedChannels = {
  vault: captureLibraryChannels,
  mpv: playerChannels,
  updater: updaterChannels,
}

/** What it finds in `electronAPI`. */
export const frameChannels = { ...windowButtonChannels, ...lookChannels }
