// Every npm script goes through here, so that each works in a fresh clone: packages first, then the build, then the task.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const BIN = join(HOUSE, 'node_modules', '.bin')

const TASKS = {
  build,
  check: async () => check(),
  test: async rest => {
    await build()
    run(join(BIN, 'vitest'), ['run', ...rest])
  },
  bench: async rest => {
    await build()
    run(process.execPath, [join(HOUSE, 'bench', 'run.mjs'), ...rest])
  },
  start: async rest => {
    await build()
    run(process.execPath, [join(HOUSE, 'bin', 'quarn'), 'start', ...rest])
  },
  format: async () => run(join(BIN, 'biome'), ['check', '--write', '.']),
}

const [name, ...rest] = process.argv.slice(2)
const task = TASKS[name]
if (!task) {
  console.error(`usage: node tasks/run.mjs ${Object.keys(TASKS).join('|')}`)
  process.exit(2)
}
// Ctrl+C is for the program that runs; this one ends with it.
process.on('SIGINT', () => {})
install()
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
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])
  writeFileSync(mark, lock)
}

async function build(names = []) {
  const { buildAll } = await import('./build.mjs')
  await buildAll(names)
}

function check() {
  run(join(BIN, 'tsc'), ['-p', HOUSE])
  run(join(BIN, 'biome'), ['check', '--error-on-warnings', HOUSE])
  run(process.execPath, [join(HOUSE, 'tasks', 'check-layers.mjs')])
}

function run(program, args) {
  const ended = spawnSync(program, args, { cwd: HOUSE, stdio: 'inherit', shell: process.platform === 'win32' })
  if (ended.error) throw ended.error
  if (ended.status !== 0) process.exit(ended.status ?? 1)
}
