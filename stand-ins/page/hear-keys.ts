/*
 * Turns each key press into at most one action. Three tables map keys to actions: one holds
 * everywhere, the other two depend on the screen and on whether the key is already taken. The
 * actions read the shared state when they run, so the tables never need to be rebuilt.
 */
import { isTaken, pressed } from './keys.ts'
import { sync } from './parts/send-button.tsx'
import { nextWay } from './parts/ways.tsx'
import { onDisk } from './paths.ts'
import { changed, clashes, leftOut, tick } from './state/changes.ts'
import { keepNumber } from './state/clash.ts'
import { openFile } from './state/open-outside.ts'
import { chooseNext } from './state/order.ts'
import { choose, file, go, isAside, leave, project, screen } from './state/place.ts'
import { save } from './state/saving.ts'
import { isTalkOpen } from './state/talk.ts'
import { at, shown, toFirst, toNow } from './state/time.ts'
import { chooseNumber, together } from './state/together.ts'
import { move } from './state/versions.ts'

/**
 * While `shown` holds something there is no clash to settle, so 1, 2 and 3 change nothing.
 */
const openClash = () => (shown.value ? undefined : clashes.value.find(({ path }) => path === file.value))
const keep = (number: number) => {
  const clash = openClash()
  if (!clash) return
  // With both versions put together the number goes to that view; otherwise it settles the clash
  // itself.
  if (together.value === clash.path) chooseNumber(number)
  else keepNumber(clash, number)
}

/** Everywhere, also while one types. */
const ALWAYS: Record<string, () => void> = {
  'Ctrl s': () => void (screen.value === 'changes' && save()),
  'Ctrl Shift s': () => project.value && sync(),
  'Ctrl k': () => go('search'),
  'Ctrl p': () => void (screen.value !== 'start' && go('projects')),
  'Ctrl ,': () => go('settings'),
  Escape: stepOut,
}

/** On the changes of a project, while one does not type. */
const CHANGES: Record<string, () => void> = {
  ArrowLeft: () => move('earlier'),
  ArrowRight: () => move('later'),
  Home: () => void toFirst(),
  End: toNow,
  ' ': turnTick,
  c: nextWay,
  1: () => keep(1),
  2: () => keep(2),
  3: () => keep(3),
}

const PROJECT: Record<string, () => void> = {
  ArrowUp: () => chooseNext(-1),
  ArrowDown: () => chooseNext(1),
  Enter: openChosen,
  t: () => void (isTalkOpen.value = !isTalkOpen.value),
}

export function hearKeys(): void {
  addEventListener('keydown', event => {
    if ((event.target as HTMLElement).closest('dialog')) return
    const key = pressed(event)
    const inProject = project.value !== undefined && !isAside(screen.value) && screen.value !== 'projects'
    // A false condition spreads to nothing. Where both tables apply, an entry of CHANGES would
    // replace one of PROJECT with the same key.
    const free = isTaken(event) ? {} : { ...(inProject && PROJECT), ...(screen.value === 'changes' && CHANGES) }
    // A button that has the focus is pressed by these itself, but for that of the file which is chosen already.
    const target = event.target as HTMLElement
    const presses =
      (key === 'Enter' || key === ' ') && target.matches(':is(button, input):not(.file[aria-current] .name)')
    // ALWAYS comes first, so its keys work even on a focused button. Enter on another button finds
    // no action here and is left to the browser.
    const act = ALWAYS[key] ?? (presses ? undefined : free[key])
    if (!act) return
    // This also holds for actions that then do nothing: Ctrl S on another screen doesn't bring up
    // the browser's own dialog.
    event.preventDefault()
    act()
  })
}

function turnTick(): void {
  const path = file.value
  // A chosen file that isn't among the changes has no tick to turn. One that was left out passes
  // true, any other false.
  if (path !== undefined && changed.value?.some(({ rel }) => rel === path)) tick([path], leftOut.value.has(path))
}

function openChosen(): void {
  if (file.value) openFile(onDisk(project.value!, file.value))
}

/** One step out: of the talk, both changes in one, the file, an earlier save, the project. */
function stepOut(): void {
  // The order matters, as one press takes only the first step that applies: with the talk open and
  // a file chosen, the first Escape closes the talk, the next lets go of the file.
  if (isAside(screen.value)) leave()
  else if (isTalkOpen.value) isTalkOpen.value = false
  else if (together.value !== undefined && together.value === openClash()?.path) together.value = undefined
  else if (file.value !== undefined) choose(undefined)
  else if (at.value) toNow()
  else if (project.value !== undefined) go('projects')
}
