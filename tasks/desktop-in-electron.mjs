// Runs the tests of the desktop inside Electron, before each release and wherever its program can be had. `-- node` runs them
// in the same way over an installed browser.
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { fetchElectron } from './fetch-electron.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const FOLDER = join(HOUSE, 'dist', 'desktop-in-electron')
const PROGRAM = join(FOLDER, 'tests.mjs')
const TESTS = `
  import './src/desktop/desktop.test.ts'
  import { runTests } from './test/support/plain-runner.ts'
  process.exit((await runTests()) > 0 ? 1 : 0)`
/** Electron is ready once its first module has run to its end, and the tests must have opened the desktop by then. */
const BEGIN = `
  import { app } from 'electron'
  const { whenReady } = app
  const opened = new Promise(resolve => {
    app.whenReady = () => {
      resolve()
      return whenReady.call(app)
    }
  })
  await Promise.race([opened, import('./tests.mjs')])`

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

writeFileSync(join(FOLDER, 'begin.mjs'), BEGIN)

const inNode = process.argv.includes('node')
if (!inNode) await fetchElectron()
const program = inNode ? process.execPath : (await import('electron')).default
const asRoot = !inNode && process.getuid?.() === 0 ? ['--no-sandbox'] : []
const first = inNode ? PROGRAM : join(FOLDER, 'begin.mjs')
process.exit(spawnSync(program, [...asRoot, first], { cwd: HOUSE, stdio: 'inherit' }).status ?? 1)
