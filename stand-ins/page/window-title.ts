import { effect } from '@preact/signals'
import { nameOf } from './paths.ts'
import { file, folder, isAside, isOpened, type Screen, screen } from './state/place.ts'
import { current } from './state/projects.ts'

const NAMES: Partial<Record<Screen, string>> = {
  projects: 'Projects',
  search: 'Search',
  settings: 'Settings',
  taken: 'A picture of the screen',
}

/** The window is called after what is open in it: its title is how one tells it from others, and what is read out first. */
export function nameWindow(): void {
  effect(() => {
    const name = screen.value && NAMES[screen.value]
    const inProject = isAside(screen.value) || screen.value === 'projects' ? '' : current.value?.name
    // Files go on from the chosen one, and show the folder that it is in.
    const shown = screen.value === 'files' && !isOpened.value ? folder.value : file.value
    const open = inProject && [shown && nameOf(shown), inProject]
    document.title = [name, open, 'Velloran'].flat().filter(Boolean).join(' – ')
  })
}
