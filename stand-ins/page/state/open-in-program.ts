import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { onDisk } from '../paths.ts'
import { changed } from './changes.ts'
import { changes } from './file-versions.ts'
import { project } from './place.ts'
import { newest } from './time-line.ts'
import type { Version } from './version-content.ts'

/** What was just given to another program, which takes a moment to show it. */
export const opening = signal<string | undefined>()

const MOMENT_MS = 4000
let shown: ReturnType<typeof setTimeout> | undefined

function openBy(open: (place: string) => unknown): (place: string) => void {
  return place => {
    opening.value = place
    clearTimeout(shown)
    shown = setTimeout(() => (opening.value = undefined), MOMENT_MS)
    void open(place)
  }
}

export const openFile = openBy(velloran?.openFile)
export const openFolder = openBy(velloran?.vaultOpenFolder)
export const showInFolder = openBy(velloran?.revealFile)

/** Opens a version that lies at `place`; the file itself where it is that still, since people write on in what they open. */
export function openVersion({ path, save }: Version, place: string): void {
  const isLast = save === newest.value?.signature || save === changes.value?.[0]?.signature
  const isNow = isLast && changed.value?.every(({ rel }) => rel !== path)
  openFile(isNow ? onDisk(project.value!, path) : place)
}
