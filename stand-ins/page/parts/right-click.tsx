import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { nameOf } from '../paths.ts'
import { openFile, openFolder, showInFolder } from '../state/open-in-program.ts'
import { Items } from './menu.tsx'

type Clicked = { place: string; isDir: boolean; x: number; y: number; opener: HTMLElement }

const clicked = signal<Clicked | undefined>()

/** The browser's menu offers nothing for a file of the person's. It stays where one types, or chose words to copy. */
export function hearRightClicks(): void {
  addEventListener('contextmenu', event => {
    const target = event.target as HTMLElement
    // A double click elsewhere may have chosen some, too.
    const words = getSelection()
    const isOnWords = !!words?.toString() && words.containsNode(target, true)
    if (isOnWords || target.matches('textarea, [type=text], [type=search]')) return
    event.preventDefault()
    const { place } = target.closest<HTMLElement>('[data-place]')?.dataset ?? {}
    if (place) void open(place, event)
  })
}

async function open(place: string, { clientX: x, clientY: y, target }: MouseEvent): Promise<void> {
  const found = await velloran.statFile(place)
  const opener = (target as HTMLElement).closest<HTMLElement>('button') ?? document.body
  // What lies only in the cloud has nothing to open.
  clicked.value = found ? { place, isDir: found.isDir, x, y, opener } : undefined
}

/** What other programs can do with the file or folder that somebody clicked with the right button. */
export function RightClickMenu() {
  if (!clicked.value) return null
  const { place, isDir, x, y, opener } = clicked.value
  return (
    <div
      class="menu spot"
      key={place + x + y}
      style={{ left: `min(${x}px, 100vw - 190px)`, top: `min(${y}px, 100vh - 80px)` }}
    >
      <Items
        label={nameOf(place)}
        items={[
          !isDir && { label: 'Open', act: () => openFile(place) },
          isDir
            ? { label: 'Open folder', act: () => openFolder(place) }
            : { label: 'Show in its folder', act: () => showInFolder(place) },
        ]}
        opener={opener}
        close={() => (clicked.value = undefined)}
      />
    </div>
  )
}
