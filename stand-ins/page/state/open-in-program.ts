import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { onDisk } from '../paths.ts'
import { action } from './button-action.ts'
import { changed } from './changes.ts'
import { stood } from './file-versions.ts'
import { project } from './place.ts'
import { newest } from './time-line.ts'
import type { Version } from './version-content.ts'

/** What was just given to another program, which takes a moment to show it. */
export const opening = signal<string | undefined>()

const MOMENT_MS = 4000
let shown: ReturnType<typeof setTimeout> | undefined

/** How the last one went. */
export const opened = action((open: (place: string) => Promise<unknown>, place: string) => open(place))

function openBy(open: (place: string) => Promise<unknown>): (place: string) => Promise<void> {
  return async place => {
    opening.value = place
    clearTimeout(shown)
    const end = () => void (opening.value = undefined)
    shown = setTimeout(end, MOMENT_MS)
    await opened(open, place)
    if (opened.refused.value) end()
  }
}

export const openFile = openBy(velloran?.openFile)
export const openFolder = openBy(velloran?.vaultOpenFolder)
export const showInFolder = openBy(velloran?.revealFile)

/** Opens a version that lies at `place`; the file itself where it is that still, since people write on in what they open. */
export function openVersion({ path, save }: Version, place: string): void {
  const isLast = save === newest.value?.signature || save === stood.value?.[0]?.signature
  const isNow = isLast && changed.value?.every(({ rel }) => rel !== path)
  openFile(isNow ? onDisk(project.value!, path) : place)
}
