import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Desktop, DesktopSettings } from '../../src/desktop/desktop.ts'
import { openDesktop } from '../../src/desktop/open.ts'
import { pageScripts } from '../../tasks/page-scripts.mjs'

/**
 * A desktop over a real browser that nobody sees, with a data folder of its own. `bridges` are files that export
 * `publishBridge`, by the names that windows ask for. Open one for all tests of a file and call `close` at its end.
 */
export async function testDesktop(
  bridges: Record<string, string> = {},
  settings: Partial<DesktopSettings> = {},
  launched: (words: string[]) => void = () => {},
): Promise<{ desktop: Desktop; folder: string; first: boolean; close(): Promise<void> }> {
  const folder = settings.folder ?? mkdtempSync(join(tmpdir(), 'desktop-'))
  for (const { path, contents } of await pageScripts(join(folder, 'page-scripts'), bridges)) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, contents)
  }
  let ended = () => {}
  const end = new Promise<void>(resolve => {
    ended = resolve
  })
  const desktop = openDesktop({
    name: 'Velloran',
    version: '0.1.0',
    folder,
    applicationFolder: folder,
    resourcesFolder: folder,
    pageScripts: join(folder, 'page-scripts'),
    unseen: true,
    end: ended,
    ...settings,
  })
  const first = desktop.lock(launched)
  await desktop.ready
  return {
    desktop,
    folder,
    first,
    close() {
      desktop.quit()
      return end
    },
  }
}
