import { velloran } from './bridge.ts'
import { addFolder } from './state/add-project.ts'
import { screen } from './state/place.ts'

/** Folders that are dropped where projects are listed become some. Elsewhere the mouse shows that nothing takes them. */
export function hearDrops(): void {
  addEventListener('dragover', event => {
    event.preventDefault()
    if (event.dataTransfer && !takesFolders()) event.dataTransfer.dropEffect = 'none'
  })
  addEventListener('drop', event => {
    event.preventDefault()
    const dropped = [...(event.dataTransfer?.items ?? [])].filter(({ kind }) => kind === 'file')
    if (dropped.length === 0 || !takesFolders()) return
    const folders = dropped.filter(one => one.webkitGetAsEntry()?.isDirectory)
    void addFolder(folders.map(one => velloran.vaultPathForFile(one.getAsFile()!)))
  })
}

const takesFolders = () => screen.value === 'start' || screen.value === 'projects'
