import { runOnce } from './one-run.ts'
import { serve } from './resident.ts'

const argv = process.argv.slice(2)
if (argv.includes('--stdio')) {
  await serve(argv.includes('--json'))
} else {
  process.exitCode = await runOnce({ argv, folder: process.cwd(), env: process.env })
}
