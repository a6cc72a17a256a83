// Tries with the real agents whether their models hear of a file that somebody else changed: two people share a project
// through a cloud on this machine, one pushes a change of a.txt, and each agent of the other then edits that file.
//
//   node bench/real-agents/news.mjs [--agent ID]... [--packages FOLDER]
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { QUARN } from '../support/in-folder.mjs'
import { personAt, share, withCloud } from '../support/people.mjs'

await withCloud(async cloud => {
  const [ann, bob] = ['Ann', 'Bob'].map(name => personAt(cloud, name))
  const project = join(ann.home, 'plans')
  mkdirSync(project)
  writeFileSync(join(project, 'a.txt'), 'old\n')
  ann.quarn('init', 'plans', '-m', 'first')
  ann.quarn('push', 'plans', '--wait')
  share(cloud, ann, bob)
  bob.quarn('clone', 'plans', '--into', '.', '--all')
  const env = { ...ann.env, VELLORAN_SERVICE_NO_LOGIN: '1' }
  const service = spawn(process.execPath, [QUARN, 'service', 'run'], { env, stdio: 'ignore' })
  const ended = once(service, 'exit')
  try {
    const kept = file => join(env.VELLORAN_USER_DATA, file)
    while (!existsSync(kept('engine-service.json'))) await wait(50)
    const [{ port }, { key }] = ['engine-service.json', 'agent-hooks.json'].map(file =>
      JSON.parse(readFileSync(kept(file), 'utf8')),
    )
    writeFileSync(join(bob.home, 'plans', 'a.txt'), 'new by bob\n')
    bob.quarn('commit', 'plans', '-m', 'bob was here')
    bob.quarn('push', 'plans', '--wait')

    const settings = Object.entries(env).filter(([name, value]) => name !== 'HOME' && process.env[name] !== value)
    const hook = ['/usr/bin/env', ...settings.map(pair => pair.join('=')), process.execPath, QUARN, 'hook']
    const expected = 'a.txt was changed on the vault by save 2 (Bob)'
    const given = ['--project', project, '--expect', expected, '--address', `http://127.0.0.1:${port}/v1/hook/${key}`]
    const args = [join(import.meta.dirname, 'run.mjs'), ...process.argv.slice(2), ...given, '--', ...hook]
    process.exitCode = spawnSync(process.execPath, args, { stdio: 'inherit' }).status ?? 1
  } finally {
    service.kill()
    await ended
  }
})
