// Kills the engine 200 times and more, at random moments, and checks after each that nothing was lost or damaged.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'esbuild'
import { cloudIn } from './support/people.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')

export default async function kelmKills(kills = 200) {
  const folder = mkdtempSync(join(tmpdir(), 'velloran-kills-'))
  const work = join(folder, 'work')
  mkdirSync(work)
  const cloud = await cloudIn(folder)
  try {
    const credential = cloud.command('account', 'Ann', 'ann@example.com').trim()
    const started = Date.now()
    const { killLoop } = await compiled(join(folder, 'loop.mjs'))
    const counts = await killLoop({
      folder: work,
      program: join(HOUSE, 'bin', 'kelm'),
      env: cloud.addresses,
      credential,
      kills,
    })
    for (const [verb, { killed, done }] of Object.entries(counts)) {
      console.log(`${verb.padEnd(8)} killed ${killed} times at work, ${done} times done before`)
    }
    console.log(`nothing lost or damaged, in ${Math.round((Date.now() - started) / 1000)} s`)
  } finally {
    cloud.end()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function compiled(outfile) {
  const entryPoints = [join(HOUSE, 'test', 'support', 'kill-loop.ts')]
  await build({ entryPoints, outfile, bundle: true, format: 'esm', platform: 'node', logLevel: 'warning' })
  return import(pathToFileURL(outfile).href)
}
