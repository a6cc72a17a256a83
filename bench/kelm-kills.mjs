// Kills the engine 200 times and more, at random moments, and checks after each that nothing was lost or damaged.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { KELM } from './support/in-folder.mjs'
import { withCloud } from './support/people.mjs'

export default async function kelmKills(kills = 200) {
  await withCloud(async (cloud, compile) => {
    const work = join(cloud.folder, 'work')
    mkdirSync(work)
    // The command prints the credential with white space around it, such as the line's end, which
    // must not become part of it.
    const credential = cloud.command('account', 'Ann', 'ann@example.com').trim()
    const started = Date.now()
    const loop = await compile(`export { killLoop } from './test/support/kill-loop.ts'`)
    // The loop is compiled to a module and runs in this process, while the engine it is given as
    // `program` is what gets killed.
    const { killLoop } = await import(pathToFileURL(loop))
    const counts = await killLoop({
      folder: work,
      program: KELM,
      env: cloud.addresses,
      credential,
      kills,
    })
    for (const [verb, { killed, done }] of Object.entries(counts)) {
      console.log(`${verb.padEnd(8)} killed ${killed} times at work, ${done} times done before`)
    }
    // Reached when killLoop resolves. A loss has to show as a rejection from it, since the counts
    // are printed here without being judged.
    console.log(`nothing lost or damaged, in ${Math.round((Date.now() - started) / 1000)} s`)
  })
}
