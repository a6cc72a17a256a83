// Velloran with its window: the program that people start.
import { keepStartEnvironment } from '../install/start-environment.ts'
import { start } from './start.ts'

/** What starts the program goes on without a window then. */
const NO_WINDOW = 69

keepStartEnvironment()
start().catch((error: Error) => {
  process.stderr.write(`Velloran has no window here: ${error.message}\n`)
  process.exit(NO_WINDOW)
})
