import { effect } from '@preact/signals'
import { velloran } from './bridge.ts'
import { focusSoon } from './focus.ts'
import { isTaken, pressed } from './key-names.ts'
import { closeFile } from './parts/chosen-file-head.tsx'
import { keepNumber } from './parts/clash.tsx'
import { comparing, nextWay } from './parts/compare/compare-ways.tsx'
import { sync } from './parts/get-and-send.tsx'
import { closeTalk, turnTalk } from './parts/talk-panel.tsx'
import { folderOf, onDisk } from './paths.ts'
import { sayAloud } from './read-aloud.ts'
import { changed, leftOut, tick } from './state/changes.ts'
import { openClash, together } from './state/clash.ts'
import { move } from './state/file-versions.ts'
import { USUAL_ZOOM, ZOOM_STEP, zoomBy } from './state/look.ts'
import { openFile } from './state/open-in-program.ts'
import { chooseNext, file, folder, go, isAside, isOpened, leave, project, screen } from './state/place.ts'
import { save } from './state/saving.ts'
import { isTalkOpen } from './state/talk.ts'
import { at, toFirst, toNow } from './state/time-line.ts'

/** Held here, so that each key has done its work before the next one: Escape, pressed at once, took a choice back. */
let loaded: typeof import('./loaded-later.ts') | undefined
effect(() => {
  if (together.value !== undefined) void import('./loaded-later.ts').then(all => (loaded = all))
})

const keep = (number: number) => {
  const clash = openClash.value
  if (!clash) return
  if (isTogether()) loaded?.chooseNumber(number)
  else if (number === 4 && comparing.value === 'texts' && clash.versions.length === 1) together.value = clash.path
  else keepNumber(clash, number)
}

/** Whether the person sees a project: the list of them and the settings keep the last one in mind. */
const isInProject = () => project.value !== undefined && !isAside(screen.value) && screen.value !== 'projects'

/** Whoever is there already goes on in its field, too. */
function find(where: 'search' | 'projects'): void {
  go(where)
  focusSoon(() => document.querySelector('input[type="search"]'))
}

/** Everywhere, also while one types. */
const ALWAYS: Record<string, () => void> = {
  'Ctrl s': () => {
    if (screen.value === 'changes') void save.next()
    // What would be saved is to be seen first.
    else if (isInProject()) go('changes')
  },
  'Ctrl Shift s': () => void (isInProject() && sync()),
  'Ctrl k': () => find('search'),
  'Ctrl p': () => void (screen.value !== 'start' && find('projects')),
  'Ctrl ,': () => go('settings'),
  Escape: stepOut,
  // Velloran hears these itself with Control, which on a Mac is another key than Command.
  'Ctrl =': () => void zoomBy(ZOOM_STEP),
  'Ctrl Shift +': () => void zoomBy(ZOOM_STEP),
  'Ctrl -': () => void zoomBy(-ZOOM_STEP),
  'Ctrl 0': () => void velloran.zoomSet(USUAL_ZOOM),
}

/** Where a file is seen before and after, while one does not type. */
const COMPARED: Record<string, () => void> = {
  ArrowLeft: () => move('earlier'),
  ArrowRight: () => move('later'),
  Home: () => void toFirst(),
  End: toNow,
  ' ': turnTick,
  c: nextWay,
  ...Object.fromEntries([1, 2, 3, 4, 5, 6, 7, 8, 9].map(number => [number, () => keep(number)])),
}

const PROJECT: Record<string, () => void> = {
  ArrowUp: () => next(-1),
  ArrowDown: () => next(1),
  Enter: openChosen,
  t: turnTalk,
}

/** Among the pictures of a folder. */
const TILES: Record<string, () => void> = {
  ArrowLeft: () => next(-1),
  ArrowRight: () => next(1),
  ArrowUp: () => next(-tilesInRow()),
  ArrowDown: () => next(tilesInRow()),
}

export function hearKeys(): void {
  addEventListener('keydown', event => {
    // Escape then only ends the writing of a sign, as in Chinese.
    if (event.isComposing || (event.target as HTMLElement).closest('dialog')) return
    const key = pressed(event)
    const free = isTaken(event)
      ? {}
      : {
          ...(isInProject() && PROJECT),
          ...(screen.value === 'files' && !isOpened.value && TILES),
          ...((screen.value === 'changes' || isOpened.value) && COMPARED),
        }
    // A button that has the focus is pressed by these itself, but for that of the file which is chosen already.
    const target = event.target as HTMLElement
    const button = ':is(button, input):not([type=radio], .file[aria-current] .name)'
    const presses = (key === 'Enter' || key === ' ') && target.matches(button)
    const act = ALWAYS[key] ?? (presses ? undefined : free[key])
    if (!act) return
    event.preventDefault()
    act()
  })
}

function next(by: number): void {
  // Where nothing has the focus, a heading or what led here, the list gets it, and keeps it on the chosen file.
  if (document.activeElement?.matches('body, h1, h2, nav button')) {
    document.querySelector<HTMLElement>('.list .name[tabindex="0"], .found .card')?.focus()
  }
  chooseNext(by)
}

function tilesInRow(): number {
  const tops = [...document.querySelectorAll('.found li')].map(tile => tile.getBoundingClientRect().top)
  return tops.filter(top => top === tops[0]).length
}

function turnTick(): void {
  const path = file.value
  if (path === undefined || !changed.value?.some(({ rel }) => rel === path)) return
  const isOut = leftOut.value.has(path)
  tick([path], isOut)
  sayAloud(isOut ? 'In the next save' : 'Not in the next save')
}

function openChosen(): void {
  if (isTogether()) loaded?.goOn()
  else if (file.value) openFile(onDisk(project.value!, file.value))
}

const isTogether = () => together.value !== undefined && together.value === openClash.value?.path

/** One step out: of the talk, both changes in one, the file, its folder, an earlier save, the project. */
function stepOut(): void {
  if (isAside(screen.value)) leave()
  else if (isTalkOpen.value) closeTalk()
  else if (isTogether()) together.value = undefined
  else if (file.value !== undefined) closeFile()
  else if (screen.value === 'files' && folder.value !== '') go('files', { folder: folderOf(folder.value) })
  else if (at.value) toNow()
  else if (project.value !== undefined) go('projects')
}
