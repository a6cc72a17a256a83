import { velloran } from '../bridge.ts'
import { forgetChanges, refreshChanges } from './changes.ts'
import { checkCloud, forgetSending } from './get-and-send.ts'
import { refreshHoldings } from './get-files.ts'
import { refreshPastClashes } from './past-clashes.ts'
import { place, project, screen } from './place.ts'
import { current, projects } from './projects.ts'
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
