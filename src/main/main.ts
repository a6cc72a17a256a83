// Velloran with its window: the program that people start. The platform starts while the rest of the program is loaded.
import { electronToRunIn, runInElectron } from '../desktop/electron/program.ts'
import { keepStartEnvironment } from '../install/start-environment.ts'
import { openOnce } from './open-once.ts'
import { endWithoutWindow, missingDisplay, whyNotStarted } from './without-window.ts'

const missing = missingDisplay()
if (missing) endWithoutWindow(missing)

const electron = electronToRunIn()
if (electron) void beginIn(electron)
else begin()

async function beginIn(program: string): Promise<void> {
  const code = await runInElectron(program, import.meta.filename)
  if (code !== undefined) process.exit(code)
  process.stderr.write('Electron does not run here: an installed browser shows the window\n')
  begin()
}

/** Must not wait before the desktop is open: Electron is ready right after, and what it is told then comes too late. */
function begin(): void {
  keepStartEnvironment()
  try {
    const opened = openOnce(words => void rest.then(({ takeSecondStart }) => takeSecondStart(opened.desktop, words)))
    const rest = import('./start.ts')
    rest.then(({ start }) => start(opened)).catch(noWindow)
  } catch (error) {
    noWindow(error as Error)
  }
}

function noWindow(error: Error): never {
  console.error('[main] no window:', error)
  endWithoutWindow(whyNotStarted(error))
}
