// A cloud of its own for a measurement, and people at terminals who have accounts there.
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { HOUSE, inFolder, QUARN } from './in-folder.mjs'

const CLOUD = join(HOUSE, 'bin', 'cloud')

/** Hands `work` a cloud in a folder, and `compile` as `inFolder` does. */
export function withCloud(work) {
  return inFolder(async (folder, compile) => {
    const cloud = await cloudIn(folder)
    try {
      return await work(cloud, compile)
    } finally {
      cloud.end()
    }
  })
}

async function cloudIn(folder) {
  const data = join(folder, 'cloud')
  const file = join(folder, 'env')
  const running = spawn(process.execPath, [CLOUD, '--data', data, '--env', file], {
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  for (let tries = 0; !existsSync(file); tries++) {
    if (tries > 200) throw new Error('the cloud did not start')
    await wait(100)
  }
  const exported = [...readFileSync(file, 'utf8').matchAll(/^export (\w+)=(.*)$/gm)]
  const addresses = Object.fromEntries(exported.map(([, name, value]) => [name, value]))
  const command = (...args) => execFileSync(process.execPath, [CLOUD, ...args, '--data', data], { encoding: 'utf8' })
  return { folder, addresses, command, end: () => running.kill() }
}

/** Somebody with a home, an account and the environment of both; `quarn` runs a command there and answers what it printed. */
export function personAt(cloud, name) {
  const home = join(cloud.folder, name)
  const email = `${name.toLowerCase()}@example.com`
  mkdirSync(home)
  const env = {
    ...process.env,
    ...cloud.addresses,
    HOME: home,
    XDG_DATA_HOME: home,
    XDG_RUNTIME_DIR: home,
    VELLORAN_USER_DATA: join(home, 'data'),
    VELLORAN_TOKEN: cloud.command('account', name, email).trim(),
    VELLORAN_SAVE_AS: `${name} <${email}>`,
    VELLORAN_KELM_DAEMON_IDLE_MS: '30000',
  }
  const quarn = (...args) => {
    const ended = spawnSync(process.execPath, [QUARN, ...args], { cwd: home, env, encoding: 'utf8', maxBuffer: 1e9 })
    if (ended.status !== 0) throw new Error(`quarn ${args.join(' ')}: ${ended.stdout}${ended.stderr}`)
    return ended.stdout
  }
  return { name, email, home, env, quarn }
}

/** Lets somebody write to the only project of another person. */
export function share(cloud, owner, other) {
  const [{ repoId }] = JSON.parse(owner.quarn('list', '--json')).projects
  cloud.command('share', repoId, other.email, 'write')
}
