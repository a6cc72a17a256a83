// Kills the engine 200 times and more, at random moments, and checks after each that nothing was lost or damaged.
import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'esbuild'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')

export default async function kelmKills(kills = 200) {
  const folder = mkdtempSync(join(tmpdir(), 'velloran-kills-'))
  const [file, data, work] = ['env', 'cloud', 'work'].map(name => join(folder, name))
  mkdirSync(work)
  const program = join(HOUSE, 'bin', 'cloud')
  const cloud = spawn(process.execPath, [program, '--data', data, '--env', file], { stdio: 'ignore' })
  try {
    while (!existsSync(file)) await wait(50)
    const env = Object.fromEntries(
      [...readFileSync(file, 'utf8').matchAll(/^export (\w+)=(.*)$/gm)].map(line => line.slice(1)),
    )
    const account = [program, 'account', 'Ann', 'ann@example.com', '--data', data]
    const credential = execFileSync(process.execPath, account, { encoding: 'utf8' }).trim()
    const started = Date.now()
    const { killLoop } = await compiled(join(folder, 'loop.mjs'))
    const counts = await killLoop({ folder: work, program: join(HOUSE, 'bin', 'kelm'), env, credential, kills })
    for (const [verb, { killed, done }] of Object.entries(counts)) {
      console.log(`${verb.padEnd(8)} killed ${killed} times at work, ${done} times done before`)
    }
    console.log(`nothing lost or damaged, in ${Math.round((Date.now() - started) / 1000)} s`)
  } finally {
    cloud.kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function compiled(outfile) {
  const entryPoints = [join(HOUSE, 'test', 'support', 'kill-loop.ts')]
  await build({ entryPoints, outfile, bundle: true, format: 'esm', platform: 'node', logLevel: 'warning' })
  return import(pathToFileURL(outfile).href)
}
