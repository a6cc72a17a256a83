// Velloran with its window: the program that people start. The platform starts while the rest of the program is loaded.
import { electronToRunIn, runInElectron } from '../desktop/electron/program.ts'
import { keepStartEnvironment } from '../install/start-environment.ts'
import { openOnce } from './open-once.ts'

/** What started the program goes on without a window then. */
const NO_WINDOW = 69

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
  process.stderr.write(`Velloran can't open its window here: ${(error as Error).message}\n`)
  process.exit(NO_WINDOW)
}
