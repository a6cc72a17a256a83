import { computed, effect, signal } from '@preact/signals'
import { told } from './just-done.ts'

export type Screen = 'start' | 'projects' | 'changes' | 'files' | 'talk' | 'search' | 'settings' | 'taken'
type Place = { screen: Screen; project?: string; file?: string; folder?: string; isOpened?: true }

/** So long a file must have been open before a reload comes back to it: another one may have hung the window. */
const LIVED_MS = 3000

/**
 * Where the person is. It stands in the page's address, too: a reload comes back to it, and so does a window that is opened
 * again after it was hidden or its browser crashed.
 */
export const place = signal<Place | undefined>(kept())
export const project = computed(() => place.value?.project)
export const screen = computed(() => place.value?.screen)
/** Before all projects, or where the first one is yet to be added. */
export const isAtProjects = computed(() => screen.value === 'start' || screen.value === 'projects')
/** The chosen file of the project, by its path in there. */
export const file = computed(() => place.value?.file)
/** Whether it fills the stage of Files, in place of its folder. */
export const isOpened = computed(() => screen.value === 'files' && file.value !== undefined && !!place.value?.isOpened)
/** Where the person is among the project's folders; whoever looks at a file comes back to it. */
export const folder = computed(() => place.value?.folder ?? '')

/** From where search, settings and a picture of the screen were opened. */
let before: Place | undefined

effect(() => {
  if (!place.value) return
  const { file, ...around } = place.value
  keep(around)
  if (file === undefined) return
  const later = setTimeout(keep, LIVED_MS, { ...around, file })
  return () => clearTimeout(later)
})

export function go(next: Screen, also: Pick<Place, 'file' | 'folder' | 'isOpened'> = {}): void {
  const now = place.peek()
  if (isAside(next) && !isAside(now?.screen)) before = now
  if (!isAside(next) && next !== now?.screen) told.value = undefined
  const { project, folder } = now ?? {}
  place.value = { screen: next, ...(project && { project }), ...(folder && { folder }), ...also }
}

export function choose(path: string | undefined): void {
  const now = place.peek()
  if (now && now.file !== path) {
    const { file: _, ...rest } = now
    place.value = path === undefined ? rest : { ...rest, file: path }
  }
}

/** Goes back to where one was before; to the project where the page was loaded anew since. */
export function leave(): void {
  const { project } = place.peek() ?? {}
  place.value = before ?? (project ? { screen: 'changes', project } : { screen: 'projects' })
}

export const isAside = (name: Screen | undefined): boolean =>
  name === 'search' || name === 'settings' || name === 'taken'

/** The part of the settings that is open. */
export const settingsPart = signal<string | undefined>()
/** Where a project's actions are. */
export const RUNS = 'Actions'
export const UPDATES = 'Updates'
export const FILES_HERE = 'Files on this computer'

/** Opens a part of the settings, whichever was read last; without one, the first. */
export function lookAtSettings(part?: string): void {
  settingsPart.value = part
  go('settings')
}

/** The files of the list, as Up and Down go through them. */
export const order = signal<string[]>([])

/** The one to which Tab comes in a list: the chosen file, or the first where that is not among them. */
export function doorTo(paths: string[]): string | undefined {
  return paths.find(path => path === file.value) ?? paths[0]
}

export function chooseNext(by: number): void {
  const paths = order.peek()
  const here = paths.indexOf(file.peek() ?? '')
  const next = paths[here < 0 ? (by > 0 ? 0 : paths.length - 1) : here + by]
  if (next !== undefined) choose(next)
}

function keep(at: Place): void {
  history.replaceState(null, '', `#${encodeURIComponent(JSON.stringify(at))}`)
}

function kept(): Place | undefined {
  const text = decodeURIComponent(location.hash.slice(1))
  return text ? (JSON.parse(text) as Place) : undefined
}
