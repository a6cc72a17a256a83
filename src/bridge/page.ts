// The script that runs before the page's own: everything that the page sees of Velloran.
import { frameChannels, groupedChannels, pageChannels } from '../channels/page-channels.ts'
import { members } from '../channels/table.ts'
import type { PageSide } from '../desktop/page-side.ts'

/**
 * The helpers below take `side` first and give back the function that the page will call. Only
 * bootLook runs at once: its value, not a function, goes into electronAPI.
 */
export function publishBridge(side: PageSide): void {
  const page = members(side, pageChannels)
  const grouped = Object.entries(groupedChannels).map(([group, table]) => [group, members(side, table)])
  side.publish('electronAPI', {
    platform: side.platform,
    bootLook: bootLook(side),
    ...members(side, frameChannels),
    openExternal: page.openExternal,
  })
  // Where names meet, the later entry wins: a group replaces a plain channel, and what is written
  // out here replaces both.
  side.publish('velloranAPI', {
    ...page,
    ...Object.fromEntries(grouped),
    // A second name that pages know.
    vaultSyncNow: page.vaultSyncAt,
    vaultPathForFile: pathOf(side),
    onVaultTreeChanged: treeChanges(side),
    vaultTreeSubscribe: () => side.request('vault:tree-subscribe'),
    onVaultTransfers: transfers(side),
    quickSearchTimed: timedSearch(side),
    watchDir: watchDir(side),
  })
}

/** The colours of the first moment. The page that only says "connecting" has no part in them. */
function bootLook(side: PageSide): unknown {
  if (side.address.startsWith('data:')) return null
  try {
    // A throw would end publishBridge before either object is published, so a failed question
    // counts as no answer.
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
const treeChanges = (side: PageSide) => (told: (project: unknown, changedIn: unknown) => void) =>
  side.listen('vault:tree-changed', (project: unknown, changedIn: unknown) => told(project, changedIn))

const transfers = (side: PageSide) => (told: (running: number) => void) => {
  const tell = (running: unknown) => told(Number(running) || 0)
  // Listening starts before the request, so that no change falls between the two. The answer takes
  // the same way as the news: what is no number is told as 0.
  const stop = side.listen('vault:transfers', tell)
  side.request('vault:transfers-subscribe').then(tell, () => {})
  return stop
}

const timedSearch =
  (side: PageSide) =>
  async (...given: unknown[]) => {
    // The rows are an array with engineMs as an extra property. The spread takes the elements
    // alone, so the time is handed over beside them.
    const found = (await side.request('velloran:quick-search', ...given)) as unknown[] & { engineMs?: unknown }
    return { rows: [...found], engineMs: typeof found.engineMs === 'number' ? found.engineMs : null }
  }

const watchDir = (side: PageSide) => (folder: unknown, told: (dirs: unknown) => void) => {
  let watch: unknown = null
  let stopped = false
  const release = () => {
    if (watch != null) side.request('velloran:unwatch-dir', watch).catch(() => {})
  }
  // Until the request has answered with an id, news cannot be matched to this watch and is
  // dropped.
  const deaf = side.listen('velloran:dir-changed', (event: { id: unknown; dirs: unknown }) => {
    if (watch != null && event.id === watch) told(event.dirs)
  })
  side.request('velloran:watch-dir', folder).then(
    id => {
      watch = id
      // Stopped before the id came: release had nothing to give back then, so it is done now.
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
