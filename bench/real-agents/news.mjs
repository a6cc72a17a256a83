// Tries with the real agents whether their models hear of a file that somebody else changed: two people share a project
// through a cloud on this machine, one pushes a change of a.txt, and each agent of the other then edits that file.
//
//   node bench/real-agents/news.mjs [--agent ID]... [--packages FOLDER]
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

const HERE = dirname(fileURLToPath(import.meta.url))
const BIN = resolve(HERE, '../../bin')
const folder = mkdtempSync(join(tmpdir(), 'velloran-news-'))
const cloud = { data: join(folder, 'cloud'), env: join(folder, 'cloud-env') }
const begun = []

try {
  begin('cloud', ['--data', cloud.data, '--env', cloud.env], process.env)
  await appears(cloud.env)
  const [ann, bob] = ['Ann', 'Bob'].map(person)
  const kept = file => JSON.parse(readFileSync(join(ann.env.VELLORAN_USER_DATA, file), 'utf8'))
  const project = join(ann.home, 'plans')
  mkdirSync(project)
  writeFileSync(join(project, 'a.txt'), 'old\n')
  ann.quarn('init', 'plans', '-m', 'first')
  ann.quarn('push', 'plans', '--wait')
  const [{ repoId }] = JSON.parse(
    readFileSync(join(ann.env.VELLORAN_USER_DATA, 'vault/projects.json'), 'utf8'),
  ).projects
  run('cloud', ['share', '--data', cloud.data, repoId, 'bob@example.com', 'write'], { env: process.env })
  bob.quarn('clone', 'plans', '--into', '.', '--all')
  begin('quarn', ['service', 'run'], ann.env)
  await appears(join(ann.env.VELLORAN_USER_DATA, 'engine-service.json'))
  const address = `http://127.0.0.1:${kept('engine-service.json').port}/v1/hook/${kept('agent-hooks.json').key}`
  writeFileSync(join(bob.home, 'plans', 'a.txt'), 'new by bob\n')
  bob.quarn('commit', 'plans', '-m', 'bob was here')
  bob.quarn('push', 'plans', '--wait')

  const settings = Object.entries(ann.env).filter(([name]) => !['HOME', 'PATH'].includes(name))
  const hook = ['/usr/bin/env', ...settings.map(pair => pair.join('=')), process.execPath, join(BIN, 'quarn'), 'hook']
  const expected = 'a.txt was changed on the vault by save 2 (Bob)'
  const given = ['--project', project, '--expect', expected, '--address', address]
  const args = [join(HERE, 'run.mjs'), ...process.argv.slice(2), ...given, '--', ...hook]
  process.exitCode = spawnSync(process.execPath, args, { stdio: 'inherit' }).status ?? 1
} finally {
  for (const child of begun.reverse()) {
    const ended = once(child, 'exit')
    if (child.kill()) await ended
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

function begin(program, args, env) {
  begun.push(spawn(process.execPath, [join(BIN, program), ...args], { env, stdio: 'ignore' }))
}

function run(program, args, options) {
  return execFileSync(process.execPath, [join(BIN, program), ...args], { encoding: 'utf8', ...options }).trim()
}

/** Somebody with an account and a home folder of their own. */
function person(name) {
  const home = join(folder, name)
  const data = join(home, 'data')
  mkdirSync(data, { recursive: true })
  const account = [name, `${name.toLowerCase()}@example.com`, '--data', cloud.data]
  const addresses = [...readFileSync(cloud.env, 'utf8').matchAll(/^export (\w+)=(.*)$/gm)].map(line => line.slice(1, 3))
  const env = {
    ...{ PATH: process.env.PATH, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home, VELLORAN_USER_DATA: data },
    ...Object.fromEntries(addresses),
    VELLORAN_TOKEN: run('cloud', ['account', ...account], { env: process.env }),
    VELLORAN_SAVE_AS: `${name} <${name.toLowerCase()}@example.com>`,
    VELLORAN_SERVICE_NO_LOGIN: '1',
  }
  return { home, env, quarn: (...words) => run('quarn', words, { env, cwd: home }) }
}

async function appears(file) {
  while (!existsSync(file)) await wait(50)
}
