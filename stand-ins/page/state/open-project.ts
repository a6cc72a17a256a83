import { computed, effect } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { forgetChanges, refreshChanges } from './changes.ts'
import { refreshHoldings } from './holdings.ts'
import { refreshPastClashes } from './past-clashes.ts'
import { isAside, place, project, screen } from './place.ts'
import { current, projects, refreshProjects } from './projects.ts'
import { forgetSaving } from './saving.ts'
import { checkCloud, forgetSending } from './sending.ts'
import { forgetTalk, refreshTalk } from './talk.ts'
import { forgetTime, newest, refreshTime } from './time.ts'

/** Shows a project, as it is now. */
export function openProject(path: string): void {
  if (path !== project.peek()) {
    forgetChanges()
    forgetSaving()
    forgetTime()
    forgetSending()
    forgetTalk()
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
const isImporting = () => current.value?.status === 'importing'

const CHECK_MS = 60_000
const IMPORT_MS = 400

/** Follows what happens on the disk and in the cloud for as long as the page lives. */
export function followProjects(): void {
  void velloran.vaultTreeSubscribe()
  velloran.onVaultTreeChanged(changed => {
    if (changed === '') void followList()
    if (changed !== project.peek()) return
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
  // Velloran makes saves by itself, too.
  const last = computed(() => newest.value?.signature)
  effect(() => {
    if (last.value) void checkCloud()
  })
  const look = () => {
    if (document.hidden) return
    void checkCloud()
    void refreshProjects()
    void refreshTalk()
  }
  addEventListener('focus', look)
  setInterval(look, CHECK_MS)
}

/** Other programs put projects on the list, and take them off it. */
async function followList(): Promise<void> {
  await refreshProjects()
  if (isNowhere() && !isAside(screen.peek())) enter()
  void refreshTalk()
}
