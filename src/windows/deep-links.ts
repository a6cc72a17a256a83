import { eventList } from '../base/event-list.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { identity } from '../install/install-identity.ts'
import { friendlyOf } from '../vault/cloud/cloud-projects.ts'
import { projectsNow } from '../vault/projects/projects-file.ts'
import { isQuitting, mainWindow, summonFromOutside, summonWindow, whenPageHears } from './main-window.ts'
import { deliverOpenPath, openPathFromArgv } from './open-path.ts'

export const tabWanted = eventList<[tab: string]>()
export const projectLinked = eventList<[{ path: string }]>()

/** A second start of the application: it ended at once, and what it was started with is for this one, or the next. */
export async function takeSecondStart(desktop: Pick<Desktop, 'relaunch'>, words: string[]): Promise<void> {
  if (isQuitting()) {
    desktop.relaunch(words)
    return
  }
  if (mainWindow()) {
    // The page hears of the summons first, and goes from there to what is linked.
    await summonFromOutside()
    deliverLinkIn(words)
  }
  deliverPathIn(words)
}

export function deliverPathIn(words: string[]): void {
  const path = openPathFromArgv(words)
  if (path) void deliverOpenPath(path)
}

export function deliverLinkIn(words: string[]): void {
  const link = deepLinkFromArgv(words)
  if (link) deliverDeepLink(link)
}

/** The first link of ours among the words that a program was started with. */
export function deepLinkFromArgv(words: string[]): string | null {
  return words.find(isDeepLink) ?? null
}

function isDeepLink(address: string): boolean {
  return address.startsWith(`${identity().protocol}://`)
}

/** On macOS, the operating system hands links over by itself, also before the first window can be opened. */
export function hearOpenedAddresses(desktop: Desktop): void {
  let isReady = false
  let waiting: string | undefined
  desktop.on('address opened', address => {
    if (!isDeepLink(address)) return
    if (!isReady) {
      waiting = address
      return
    }
    const window = mainWindow()
    if (window) summonWindow(window)
    deliverDeepLink(address)
  })
  void desktop.ready.then(() => {
    isReady = true
    if (waiting) deliverDeepLink(waiting)
  })
}

function deliverDeepLink(address: string): void {
  const path = resolveDeepLink(address)
  if (path === null) return
  void whenPageHears(() => {
    tabWanted.tell('sharing')
    projectLinked.tell({ path })
  })
}

/** The folder of the project on this machine that a link names, or null. */
export function resolveDeepLink(address: string): string | null {
  const named = projectNamed(address)
  if (!named) return null
  const { name, id } = named
  const { projects } = projectsNow()
  const byId = id ? projects.find(project => project.repoId?.toLowerCase() === id) : undefined
  if (byId?.path) return byId.path
  const names = [name, friendlyOf(name)]
  return projects.find(project => names.includes(project.name.toLowerCase()))?.path ?? null
}

function projectNamed(address: string): { name: string; id: string } | undefined {
  if (!URL.canParse(address)) return undefined
  const { protocol, host, pathname, searchParams } = new URL(address)
  const [kind, name] = `${host}/${pathname}`.split('/').filter(Boolean)
  if (protocol !== `${identity().protocol}:` || kind !== 'project' || !name) return undefined
  try {
    return { name: decodeURIComponent(name).toLowerCase(), id: (searchParams.get('id') ?? '').toLowerCase() }
  } catch {
    return undefined
  }
}
