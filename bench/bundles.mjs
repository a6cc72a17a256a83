// The memory and time that a bundle takes to make, check and clone. VELLORAN_BENCH_BUNDLE_MIB sets the project's size.
import { execFileSync } from 'node:child_process'
import { randomFillSync } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundleText } from '../tasks/bundle-text.mjs'
import { cloudIn, personAt } from './support/people.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const MIB = 1024 * 1024
const FILE_MIB = 64
const MOST_MIB = 200

export default async function bundles() {
  const size = Number(process.env.VELLORAN_BENCH_BUNDLE_MIB) || 256
  const folder = mkdtempSync(join(tmpdir(), 'velloran-bench-'))
  // A program this deep in the house knows itself for a development build, which may name its engine.
  const place = join(HOUSE, 'dist', 'bench', `bundles-${process.pid}`)
  const cloud = await cloudIn(folder)
  try {
    const env = {
      ...personAt(cloud, 'Ann').env,
      VELLORAN_KELM_DIR: join(HOUSE, 'bin'),
      VELLORAN_KELM_PIPE: '0',
      VELLORAN_KELM_DAEMON: '0',
    }
    const program = await compiled(place)
    const run = (...args) => JSON.parse(execFileSync(process.execPath, [program, ...args], { env, encoding: 'utf8' }))
    const project = projectOf(folder, size)
    run('publish', project)
    const bundle = join(folder, 'project.bundle')
    const steps = [
      ['made in parts', run('create', project, bundle)],
      ['checked', run('verify', bundle)],
      ['cloned', run('clone', bundle)],
    ]
    console.log(`a bundle of ${size} MiB (at most ${MOST_MIB} MiB of memory are wanted):`)
    for (const [what, { ms, memory }] of steps) {
      console.log(`  ${what.padEnd(14)} ${(ms / 1000).toFixed(1).padStart(6)} s  ${memory.toFixed(0).padStart(4)} MiB`)
    }
    if (steps.some(([, { memory }]) => memory > MOST_MIB)) throw new Error('a bundle took more memory than wanted')
  } finally {
    cloud.end()
    rmSync(place, { recursive: true, force: true })
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** A project of random bytes, which neither the engine nor the cloud can make smaller. */
function projectOf(folder, size) {
  const project = join(folder, 'project')
  mkdirSync(project)
  const bytes = Buffer.allocUnsafe(FILE_MIB * MIB)
  for (let left = size, n = 0; left > 0; left -= FILE_MIB, n++) {
    writeFileSync(join(project, `${n}.bin`), randomFillSync(bytes).subarray(0, Math.min(left, FILE_MIB) * MIB))
  }
  return project
}

/** One step in a process of its own, which prints how long it took and the most memory it held. */
async function compiled(place) {
  const outfile = join(place, 'program.mjs')
  const contents = `
    import { addFolder, bundleClone, bundleCreate, bundleVerify, publishToHosted, startVault } from './src/vault/index.ts'
    const steps = {
      publish: async project => {
        const added = await addFolder(project, { awaitImport: true })
        return added.ok ? publishToHosted(project) : added
      },
      create: (project, out) => bundleCreate(project, { out, split: 512 * ${MIB} }),
      verify: bundle => bundleVerify(bundle),
      clone: bundle => bundleClone(bundle),
    }
    startVault()
    const [step, ...args] = process.argv.slice(2)
    const start = performance.now()
    const answer = await steps[step](...args)
    if (!answer.ok) throw new Error(JSON.stringify(answer))
    const memory = process.resourceUsage().maxRSS / 1024
    console.log(JSON.stringify({ ms: performance.now() - start, memory }))
    process.exit()`
  return bundleText(contents, outfile)
}
