// Velloran with its window: the program that people start. The platform starts while the rest of the program is loaded.
import { electronToRunIn, runInElectron } from '../desktop/electron/program.ts'
import { keepStartEnvironment } from '../install/start-environment.ts'
import { openOnce } from './open-once.ts'
import { endWithoutWindow, missingDisplay } from './without-window.ts'

const missing = missingDisplay()
if (missing) endWithoutWindow(missing)

const electron = electronToRunIn()
if (electron) {
  const code = await runInElectron(electron, import.meta.filename)
  if (code !== undefined) process.exit(code)
  process.stderr.write('Electron does not run here: an installed browser shows the window\n')
}

keepStartEnvironment()
try {
  const opened = openOnce(words => void rest.then(({ takeSecondStart }) => takeSecondStart(words)))
  const rest = import('./start.ts')
  await (await rest).start(opened)
} catch (error) {
  console.error('[main] no window:', error)
  endWithoutWindow((error as Error).message)
}
