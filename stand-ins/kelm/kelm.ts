import { runOnce } from './one-run.ts'

const argv = process.argv.slice(2)
if (argv.includes('--stdio')) {
  const { serve } = await import('./resident.ts')
  await serve(argv.includes('--json'))
} else {
  process.exitCode = await runOnce({ argv, folder: process.cwd(), env: process.env })
}
