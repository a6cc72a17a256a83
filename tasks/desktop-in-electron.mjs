// Runs the tests of the desktop inside Electron, before each release and wherever its program can be had. `-- node` runs them
// in the same way over an installed browser.
import { spawnSync } from 'node:child_process'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { fetchElectron } from './fetch-electron.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const PROGRAM = join(HOUSE, 'dist', 'desktop-in-electron', 'tests.mjs')
const TESTS = `
  import './src/desktop/desktop.test.ts'
  import { runTests } from './test/support/plain-runner.ts'
  process.exit((await runTests()) > 0 ? 1 : 0)`

await build({
  stdin: { contents: TESTS, resolveDir: HOUSE, loader: 'ts' },
  outfile: PROGRAM,
  bundle: true,
  format: 'esm',
  platform: 'node',
  packages: 'external',
  alias: { vitest: join(HOUSE, 'test', 'support', 'plain-runner.ts') },
  define: { 'import.meta.url': JSON.stringify(import.meta.url) },
  logLevel: 'warning',
})

const inNode = process.argv.includes('node')
if (!inNode) await fetchElectron()
const program = inNode ? process.execPath : (await import('electron')).default
const asRoot = !inNode && process.getuid?.() === 0 ? ['--no-sandbox'] : []
process.exit(spawnSync(program, [...asRoot, PROGRAM], { cwd: HOUSE, stdio: 'inherit' }).status ?? 1)
