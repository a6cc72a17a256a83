// The memory and time that a bundle takes to make, check and clone. VELLORAN_BENCH_BUNDLE_MIB sets the project's size.
import { randomFillSync } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findingsOf } from './support/findings.mjs'
import { HOUSE } from './support/in-folder.mjs'
import { personAt, withCloud } from './support/people.mjs'

/**
 * Besides sizing the files, this number is pasted into the text of STEP, because the compiled
 * program runs by itself and cannot see a constant of this module.
 */
const MIB = 1024 * 1024
const FILE_MIB = 64
const MOST_MIB = 200

export default async function bundles() {
  // An unset variable, a zero or text that is no number ends up as 256, since Number gives NaN or
  // 0 for them and `||` passes over both.
  const size = Number(process.env.VELLORAN_BENCH_BUNDLE_MIB) || 256
  await withCloud(async (cloud, compile) => {
    const { folder } = cloud
    const env = {
      ...personAt(cloud, 'Ann').env,
      VELLORAN_KELM_DIR: join(HOUSE, 'bin'),
      VELLORAN_KELM_PIPE: '0',
      VELLORAN_KELM_DAEMON: '0',
    }
    const program = await compile(STEP)
    // A process of its own for each step matters because maxRSS is the peak of a whole process and
    // never falls: a small step after a big one would otherwise show the big one's memory. STEP
    // divides it by 1024 to get MiB from KiB.
    const run = (...words) => findingsOf(program, words, env)
    const project = projectOf(folder, size)
    // The figures of this step are dropped, so publishing is neither printed nor judged.
    run('publish', project)
    const bundle = join(folder, 'project.bundle')
    // The order of the entries counts, as they run while the list is built: 'create' writes the
    // bundle file that 'verify' and 'clone' then read.
    const steps = [
      ['made in parts', run('create', project, bundle)],
      ['checked', run('verify', bundle)],
      ['cloned', run('clone', bundle)],
    ]
    console.log(`a bundle of ${size} MiB (at most ${MOST_MIB} MiB of memory are wanted):`)
    for (const [what, { ms, memory }] of steps) {
      console.log(`  ${what.padEnd(14)} ${(ms / 1000).toFixed(1).padStart(6)} s  ${memory.toFixed(0).padStart(4)} MiB`)
    }
    // Judged after the printing, so that a run that fails still shows its three lines. Time is
    // told but has no limit.
    if (steps.some(([, { memory }]) => memory > MOST_MIB)) throw new Error('a bundle took more memory than wanted')
  })
}

/** A project of random bytes, which neither the engine nor the cloud can make smaller. */
function projectOf(folder, size) {
  const project = join(folder, 'project')
  mkdirSync(project)
  // One buffer serves for all the files, which keeps this process small. Its unset memory never
  // reaches the disk, as randomFillSync overwrites the whole of it before each write.
  const bytes = Buffer.allocUnsafe(FILE_MIB * MIB)
  // `left` counts MiB, and the last file takes what remains: 256 gives four files of 64 MiB, and
  // 150 gives files of 64, 64 and 22.
  for (let left = size, n = 0; left > 0; left -= FILE_MIB, n++) {
    writeFileSync(join(project, `${n}.bin`), randomFillSync(bytes).subarray(0, Math.min(left, FILE_MIB) * MIB))
  }
  return project
}

/** One step in a process of its own, which prints how long it took and the most memory it held. */
const STEP = `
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
