import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'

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
