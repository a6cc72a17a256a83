import { velloran } from './bridge.ts'
import { addFolder } from './state/add.ts'
import { screen } from './state/place.ts'

/** A folder that is dropped where projects are listed becomes one. Elsewhere a drop does nothing. */
export function hearDrops(): void {
  addEventListener('dragover', event => event.preventDefault())
  addEventListener('drop', event => {
    event.preventDefault()
    const [file] = event.dataTransfer?.files ?? []
    const path = file && velloran.vaultPathForFile(file)
    if (path && (screen.value === 'start' || screen.value === 'projects')) void addFolder(path)
  })
}
