import { velloran } from '../bridge.ts'
import { forgetChanges, refreshChanges } from './changes.ts'
import { refreshHoldings } from './holdings.ts'
import { place, project } from './place.ts'
import { refreshProjects } from './projects.ts'
import { forgetSaving } from './saving.ts'
import { checkCloud, forgetSending } from './sending.ts'
import { forgetTime, refreshTime } from './time.ts'

/** Shows a project, as it is now. */
export function openProject(path: string): void {
  if (path !== project.peek()) {
    forgetChanges()
    forgetSaving()
    forgetTime()
    forgetSending()
  }
  place.value = { screen: 'changes', project: path }
  void velloran.vaultOpened(path)
  refreshProject()
}

export function refreshProject(): void {
  void refreshChanges()
  void refreshTime()
  void checkCloud()
  void refreshHoldings()
}

const CHECK_MS = 60_000

/** Follows what happens on the disk and in the cloud for as long as the page lives. */
export function followProjects(): void {
  void velloran.vaultTreeSubscribe()
  velloran.onVaultTreeChanged(changed => {
    if (changed !== project.peek()) return
    void refreshChanges()
    void refreshTime()
  })
  const look = () => {
    if (document.hidden) return
    void checkCloud()
    void refreshProjects()
  }
  addEventListener('focus', look)
  setInterval(look, CHECK_MS)
}
