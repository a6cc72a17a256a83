// The script that runs before the page's own: everything that the page sees of Velloran.
import { actionsChannels } from '../channels/actions.ts'
import { agentsChannels } from '../channels/agents.ts'
import { branchesChannels } from '../channels/branches.ts'
import { browsingChannels } from '../channels/browsing.ts'
import { captureChannels } from '../channels/capture.ts'
import { captureLibraryChannels } from '../channels/capture-library.ts'
import { filesChannels } from '../channels/files.ts'
import { historyChannels } from '../channels/history.ts'
import { mainWindowChannels, windowButtonChannels } from '../channels/main-window.ts'
import { mediaChannels } from '../channels/media.ts'
import { playerChannels } from '../channels/player.ts'
import { projectsChannels } from '../channels/projects.ts'
import { publishingChannels } from '../channels/publishing.ts'
import { savingChannels } from '../channels/saving.ts'
import { searchChannels } from '../channels/search.ts'
import { lookChannels, settingsChannels } from '../channels/settings.ts'
import { shortcutsChannels } from '../channels/shortcuts.ts'
import { signInChannels } from '../channels/sign-in.ts'
import { teamChannels } from '../channels/team.ts'
import { thumbnailsChannels } from '../channels/thumbnails.ts'
import { updaterChannels } from '../channels/updater.ts'
import type { PageSide } from '../desktop/page-side.ts'
import { members } from './members.ts'

export function publishBridge(side: PageSide): void {
  const files = members(side, filesChannels)
  side.publish('electronAPI', {
    platform: side.platform,
    bootLook: bootLook(side),
    ...members(side, { ...windowButtonChannels, ...lookChannels }),
    openExternal: files.openExternal,
  })
  const projects = members(side, projectsChannels)
  const saving = members(side, savingChannels)
  side.publish('velloranAPI', {
    ...members(side, {
      ...mainWindowChannels,
      ...settingsChannels,
      ...shortcutsChannels,
      ...historyChannels,
      ...branchesChannels,
      ...publishingChannels,
      ...signInChannels,
      ...teamChannels,
      ...actionsChannels,
      ...agentsChannels,
      ...searchChannels,
      ...browsingChannels,
      ...captureChannels,
      ...mediaChannels,
      ...thumbnailsChannels,
    }),
    ...files,
    ...projects,
    ...saving,
    // A second name that pages know.
    vaultSyncNow: saving.vaultSyncAt,
    vaultPathForFile: pathOf(side),
    onVaultTreeChanged: treeChanges(side),
    vaultTreeSubscribe: () => side.request('vault:tree-subscribe'),
    onVaultTransfers: transfers(side),
    quickSearchTimed: timedSearch(side),
    watchDir: watchDir(side),
    vault: members(side, captureLibraryChannels),
    mpv: members(side, playerChannels),
    updater: members(side, updaterChannels),
  })
}

/** The colours of the first moment. The page that only says "connecting" has no part in them. */
function bootLook(side: PageSide): unknown {
  if (side.address.startsWith('data:')) return null
  try {
    return side.ask('boot-look:get') ?? null
  } catch {
    return null
  }
}

const pathOf = (side: PageSide) => (file: File) => {
  try {
    return side.pathOf(file)
  } catch {
    return ''
  }
}

/** Only listens: the page asks for these news by themselves. */
const treeChanges = (side: PageSide) => (told: (project: unknown) => void) =>
  side.listen('vault:tree-changed', (project: unknown) => told(project))

const transfers = (side: PageSide) => (told: (running: number) => void) => {
  const tell = (running: unknown) => told(Number(running) || 0)
  const stop = side.listen('vault:transfers', tell)
  side.request('vault:transfers-subscribe').then(tell, () => {})
  return stop
}

const timedSearch =
  (side: PageSide) =>
  async (...given: unknown[]) => {
    const found = (await side.request('velloran:quick-search', ...given)) as unknown[] & { engineMs?: unknown }
    return { rows: [...found], engineMs: typeof found.engineMs === 'number' ? found.engineMs : null }
  }

const watchDir = (side: PageSide) => (folder: unknown, told: (dirs: unknown) => void) => {
  let watch: unknown = null
  let stopped = false
  const release = () => {
    if (watch != null) side.request('velloran:unwatch-dir', watch).catch(() => {})
  }
  const deaf = side.listen('velloran:dir-changed', (event: { id: unknown; dirs: unknown }) => {
    if (watch != null && event.id === watch) told(event.dirs)
  })
  side.request('velloran:watch-dir', folder).then(
    id => {
      watch = id
      if (stopped) release()
    },
    () => {},
  )
  return () => {
    if (stopped) return
    stopped = true
    deaf()
    release()
  }
}
