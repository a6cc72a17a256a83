import { effect } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { forgetChanges, refreshChanges } from './changes.ts'
import { refreshPastClashes, settling } from './clash.ts'
import { moveDrafts } from './drafts.ts'
import { checkCloud, followCloud, forgetSending, refreshHoldings } from './get-and-send.ts'
import { onceMore } from './in-turn.ts'
import { tell } from './just-done.ts'
import { isAside, isAtProjects, place, project, screen } from './place.ts'
import { current, isFolderGone, projects, refreshProjects } from './projects.ts'
import { forgetSaving } from './saving.ts'
import { forgetTalk, isTalkOpen, refreshTalk } from './talk.ts'
import { forgetTime, refreshTime } from './time-line.ts'

/** Shows a project, as it is now. */
export function openProject(path: string): void {
  if (path !== project.peek()) {
    forgetChanges()
    forgetSaving()
    forgetTime()
    forgetSending()
    forgetTalk()
    isTalkOpen.value = false
  }
  place.value = { screen: 'changes', project: path }
  void velloran.vaultOpened(path)
  refreshProject()
}

/** No project: the first start. One: that one. More: all of them, the last opened first. */
export function enter(): void {
  const all = projects.peek()?.projects ?? []
  const isEmpty = all.length === 0 && !projects.peek()?.cloudOnly?.length
  if (all.length === 1) openProject(all[0]!.path)
  else place.value = { screen: isEmpty ? 'start' : 'projects' }
}

/** Whether there was nothing to show yet, or what is shown is no project any more. */
export function isNowhere(): boolean {
  const isGone = !projects.peek()?.projects.some(({ path }) => path === project.peek())
  return screen.peek() === 'start' || (project.peek() !== undefined && isGone)
}

export function refreshProject(): void {
  if (isImporting()) return
  // Its saves are known at once, while many files take their time.
  void refreshTime()
  void refreshChanges()
  void checkCloud()
  void refreshHoldings()
  void refreshTalk()
  void refreshPastClashes()
}

/** A new project is there before its files are taken in. */
export const isImporting = () => current.value?.status === 'importing'

/** How often others' saves and words are looked for, since nothing tells of all of them. */
const CHECK_MS = 60_000
/** Somebody may wait before the list for what another one shares with them. */
const SHARED_MS = 15_000
/** How long the list of projects, and what is said, are not asked for again. */
const LIST_MS = 500
const TALK_MS = 3000
const IMPORT_MS = 400

const rest = (ms: number) => new Promise<void>(later => setTimeout(later, ms))

/** Follows what happens on the disk and in the cloud for as long as the page lives. */
export function followProjects(): void {
  void velloran.vaultTreeSubscribe()
  followPlace()
  // Many projects may change at once, as when they are taken up at the start, and others may say many things.
  const refreshList = onceMore(() => refreshProjects().then(() => rest(LIST_MS)))
  const hearTalk = onceMore(() => refreshTalk().then(() => rest(TALK_MS)))
  velloran.onVaultTreeChanged((changed, changedIn) => {
    if (changed === '') void followList()
    // What others sent, and what was sent from a terminal, stands in the list.
    else void refreshList()
    if (changed !== project.peek()) return
    if (changedIn === 'cloud') void hearTalk()
    // Settling looks once it is done: its save may meet others' on the way, and be merged with them.
    if (settling.peek().size > 0) return
    void refreshChanges()
    void refreshTime()
  })
  let wasImporting = false
  effect(() => {
    const now = isImporting()
    if (now) setTimeout(refreshProjects, IMPORT_MS)
    else if (wasImporting) refreshProject()
    wasImporting = now
  })
  // What was asked without its folder had no answer.
  let wasGone = false
  effect(() => {
    if (wasGone && !isFolderGone.value) refreshProject()
    wasGone = isFolderGone.value
  })
  // Whoever was invited finds the others' projects as soon as they have signed in.
  effect(() => {
    if (screen.value === 'start' && projects.value?.cloudOnly?.length) enter()
  })
  followCloud()
  const look = () => {
    if (document.hidden) return
    void checkCloud()
    void refreshProjects()
    void refreshTalk()
  }
  addEventListener('focus', () => {
    look()
    // What another computer saved in a folder that both use is told to nobody here.
    void refreshTime()
    void refreshChanges()
  })
  setInterval(look, CHECK_MS)
  setInterval(() => isAtProjects.peek() && !document.hidden && refreshProjects(), SHARED_MS)
}

/** Other programs put projects on the list, and take them off it. */
async function followList(): Promise<void> {
  await refreshProjects()
  if (isNowhere() && !isAside(screen.peek())) enter()
  void refreshTalk()
}

/** Goes on with the open project where another program moved it, and leaves it when that took it off the list. */
function followPlace(): void {
  let last = current.peek()
  let before = new Set<string>()
  effect(() => {
    const all = projects.value?.projects ?? []
    const was = last
    last = current.value
    if (was && !last && was.path === project.peek()) {
      const moved = all.find(({ path, repoId }) => repoId && repoId === was.repoId && !before.has(path))
      if (moved) {
        moveDrafts(was.path, moved.path)
        openProject(moved.path)
        tell(`${was.name} was moved: it is in ${moved.path} now.`)
      } else if (!isAside(screen.peek())) enter()
    }
    before = new Set(all.map(({ path }) => path))
  })
}
