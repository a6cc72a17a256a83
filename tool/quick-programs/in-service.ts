// A command that the background service runs for this process.
import { askService } from '../run-in-service.ts'

/** Has the service run it, and writes what it says. False when this process has to run it. */
export async function runInService(words: string[]): Promise<boolean> {
  const done = await askService(words).catch(() => undefined)
  if (!done) return false
  // Ending by itself, with everything cleared away, takes the platform a while.
  const end = () => process.exit(done.code)
  // The write itself is told what went wrong.
  process.stdout.on('error', () => {})
  process.stdout.write(done.stdout, error => {
    // Whoever reads the output may stop before its end.
    const notWritten = error && (error as NodeJS.ErrnoException).code !== 'EPIPE'
    if (notWritten) process.stderr.write(`the answer could not be written: ${error.message}\n`, () => process.exit(1))
    else if (done.stderr) process.stderr.write(done.stderr, end)
    else end()
  })
  return true
}
