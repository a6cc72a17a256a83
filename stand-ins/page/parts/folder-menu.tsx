/*
 * Builds the More menu of a folder. Only the first entry uses the given place; the picture and
 * colour entries call their actions without it.
 */
import { openFolder } from '../state/open-in-program.ts'
import { keysFor } from '../state/screen-keys.ts'
import { takeColour, takePicture } from '../state/screen-picture.ts'
import { Icon } from './icon.tsx'
import { Menu } from './menu.tsx'

/** What can be done in a folder: also what comes into it from the screen. */
export function FolderMenu({ place }: { place: string }) {
  // The items come from a function, so keysFor is asked whenever Menu calls it, not when this
  // component renders.
  return (
    <Menu
      label="More"
      items={() => [
        { label: 'Open folder', act: () => openFolder(place) },
        'rule',
        { label: 'Picture of a part of the screen…', keys: keysFor('snip'), act: () => void takePicture('part') },
        { label: 'Picture of the whole screen', keys: keysFor('screenshot'), act: () => void takePicture('whole') },
        { label: 'Pick a colour…', keys: keysFor('colors'), act: () => void takeColour() },
      ]}
    >
      <Icon name="more" />
    </Menu>
  )
}
