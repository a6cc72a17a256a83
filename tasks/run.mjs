// Every npm script goes through here, so that each works in a fresh clone: packages first, then the build, then the task.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { fetchElectron } from './fetch-electron.mjs'
import { needPrograms } from './needed-programs.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')

/** The tools by their own files: what npm lays beside them is a shell's script on Windows, where words would need quotes. */
const [TSC, BIOME, VITEST] = ['typescript/bin/tsc', '@biomejs/biome/bin/biome', 'vitest/vitest.mjs'].map(file =>
  join(HOUSE, 'node_modules', file),
)

const TASKS = {
  build,
  check: async () => check(),
  test: async rest => {
    if (!needPrograms()) process.exit(1)
    await build()
    run(VITEST, ['run', ...rest])
  },
  bench: async rest => {
    await build()
    run(join(HOUSE, 'bench', 'run.mjs'), rest)
  },
  start: async rest => {
    if (mayWrite) await Promise.all([build(), fetchElectron()])
    // npm has gone to this folder from where somebody typed.
    const from = process.env.INIT_CWD ?? process.cwd()
    const words = rest.map(word => (word.startsWith('-') ? word : resolve(from, word)))
    await runUntilStopped(join(HOUSE, 'bin', 'quarn'), ['start', '--window', ...words])
  },
  format: async () => run(BIOME, ['check', '--write', '.']),
}

const [name, ...rest] = process.argv.slice(2)
const task = TASKS[name]
if (!task) {
  console.error(`usage: node tasks/run.mjs ${Object.keys(TASKS).join('|')}`)
  process.exit(2)
}
// Ctrl+C is for the program that runs; this one ends with it.
process.on('SIGINT', () => {})
// Others on this computer may not write here, nor may whoever once used sudo: they start what was built.
const mayWrite = isWritable()
if (mayWrite) install()
await task(rest)

function install() {
  const lock = createHash('sha256')
    .update(readFileSync(join(HOUSE, 'package-lock.json')))
    .digest('hex')
  const mark = join(HOUSE, 'node_modules', '.installed-lock')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return
  console.error('installing packages (once; about a minute)')
  // A native package that has no built form for this machine is compiled, with the headers that came with Node.
  const prefix = resolve(process.execPath, '../..')
  if (existsSync(join(prefix, 'include', 'node', 'node.h'))) process.env.npm_config_nodedir ??= prefix
  // Whatever the computer leaves out for its own services, say by NODE_ENV: the build needs all of them.
  const words = ['ci', '--include=dev', '--include=optional', '--no-audit', '--no-fund', '--loglevel=error']
  const npm = process.env.npm_execpath
  if (npm?.endsWith('.js')) run(npm, words)
  else ended(spawnSync(`npm ${words.join(' ')}`, { cwd: HOUSE, stdio: 'inherit', shell: true }))
  writeFileSync(mark, lock)
}

function isWritable() {
  try {
    const places = ['.', 'dist', 'node_modules'].map(name => join(HOUSE, name))
    for (const place of places.filter(existsSync)) accessSync(place, constants.W_OK)
    return true
  } catch {
    return false
  }
}

async function build(names = []) {
  const { buildAll } = await import('./build.mjs')
  await buildAll(names)
}

function check() {
  run(TSC, ['-p', HOUSE])
  run(BIOME, ['check', '--error-on-warnings', HOUSE])
  run(join(HOUSE, 'tasks', 'check-layers.mjs'), [])
  run(join(HOUSE, 'tasks', 'check-exports.mjs'), [])
}

function run(program, args) {
  ended(spawnSync(process.execPath, [program, ...args], { cwd: HOUSE, stdio: 'inherit' }))
}

function ended({ error, status }) {
  if (error) throw error
  if (status !== 0) process.exit(status ?? 1)
}

/** Whoever ends this process means the program. */
async function runUntilStopped(program, args) {
  const running = spawn(process.execPath, [program, ...args], { cwd: HOUSE, stdio: 'inherit' })
  for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => running.kill(signal))
  // npm passes a signal on to its shell only, which ends without a word.
  const shell = process.ppid
  const look = () => process.ppid !== shell && running.kill()
  if (process.env.npm_lifecycle_event) setInterval(look, 500).unref()
  const [status] = await once(running, 'exit')
  process.exit(status ?? 1)
}
