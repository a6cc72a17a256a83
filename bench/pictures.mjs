// Thumbnails of photographs through the picture decoder, beside the same work asked of the image library itself.
import { linkSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { findingsOf } from './support/findings.mjs'
import { inFolder } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

const ROUNDS = 5

export default async function pictures(count = 1000) {
  await inFolder(async (folder, compile) => {
    const photographs = await taken(folder, count)
    const [direct, ours] = [await compile(DIRECT), await compile(OURS)]
    const rounds = []
    for (let round = 0; round < ROUNDS; round++) {
      // Each round has a data folder of its own, so whatever one round stores there is not found
      // by the next.
      const data = join(folder, `data-${round}`)
      // The size of the thread pool has to be in the environment when the process starts. It
      // matches the 16 that the plain program passes to `fewAtATime`.
      const env = { ...process.env, UV_THREADPOOL_SIZE: '16', HOME: folder, XDG_DATA_HOME: data }
      rounds.push([direct, ours].map(program => findingsOf(program, photographs, env)))
    }
    // Round by round, since other programs slow down both of one round.
    const times = what => median(rounds.map(([plain, own]) => own[what] / plain[what])).toFixed(2)
    // In each round the plain program stands first and ours second. These are medians of each side
    // alone, so dividing one by the other need not give the ratio printed beside them.
    const [plain, own] = [0, 1].map(which => median(rounds.map(round => round[which].all)) / 1000)
    // Our program alone reports a second look. 1500 ms for 1000 photographs are 1.50 ms each.
    const again = median(rounds.map(([, { again }]) => again)) / count
    console.log(`${count} photographs of 12 megapixels, median of ${ROUNDS}:`)
    console.log(`  the image library alone  ${plain.toFixed(1)} s`)
    console.log(`  through the decoder      ${own.toFixed(1)} s, ${times('all')} times (aim: 1.1 on an idle machine)`)
    console.log(`  the processors' time     ${times('used')} times, also where others use them`)
    console.log(`  a second look            ${again.toFixed(2)} ms each (aim: under 2)`)
  })
}

/** A few pictures with the grain of real ones, under many names. */
async function taken(folder, count) {
  const names = []
  for (let n = 0; n < Math.min(8, count); n++) {
    // Noise of 1000 by 750 is enlarged four times each way to 4000 by 3000, the 12 megapixels of
    // the report. The mean rises from 90 to 160, so the eight pictures differ.
    const grain = await sharp({
      create: { width: 1000, height: 750, channels: 3, noise: { type: 'gaussian', mean: 90 + 10 * n, sigma: 40 } },
    })
      .png()
      .toBuffer()
    await sharp(grain)
      .resize(4000, 3000)
      .jpeg({ quality: 90 })
      .toFile(join(folder, `taken-${n}.jpg`))
  }
  mkdirSync(join(folder, 'photographs'))
  for (let n = 0; n < count; n++) {
    names.push(join(folder, 'photographs', `${n}.jpg`))
    // Hard links give each photograph a path of its own without a copy of its bytes: with 1000
    // names, each of the eight pictures has 125. With a count below eight, `n % 8` is `n`, which
    // was made above.
    linkSync(join(folder, `taken-${n % 8}.jpg`), names[n])
  }
  return names
}

/**
 * The small thumbnail before the clock starts keeps the start of the decoder out of the times.
 * `used` is worked out before `again`, so the second look adds nothing to it. The interval keeps
 * the process alive while it waits, and must be cleared for it to end.
 */
const OURS = `
  import { familyOf, processorMs } from './bench/support/used-by-processes.mjs'
  import { stillThumbnail } from './src/media/pictures/thumbnails.ts'
  import { endPictureDecoder } from './src/media/pictures/decoder-queue.ts'
  const files = process.argv.slice(2)
  const stay = setInterval(() => {}, 1000)
  await stillThumbnail(files[0], 32)
  const used = () => processorMs(familyOf(process.pid))
  const look = async () => {
    const start = performance.now()
    const answers = await Promise.all(files.map(file => stillThumbnail(file, 192)))
    if (answers.includes(null)) throw new Error('a thumbnail is missing')
    return performance.now() - start
  }
  const before = used()
  const all = await look()
  console.log(JSON.stringify({ all, used: used() - before, again: await look() }))
  endPictureDecoder()
  clearInterval(stay)`

/**
 * Asks for the same 192 pixels as our program and also does one picture untimed first. It prints
 * no `again`, as it keeps no results.
 */
const DIRECT = `
  import sharp from 'sharp'
  import { familyOf, processorMs } from './bench/support/used-by-processes.mjs'
  import { fewAtATime } from './src/base/pause.ts'
  const files = process.argv.slice(2)
  const look = file => sharp(file, { failOn: 'none' }).autoOrient()
    .resize({ width: 192, height: 192, fit: 'inside', withoutEnlargement: true }).webp({ quality: 80, effort: 2 }).toBuffer()
  await look(files[0])
  const used = () => processorMs(familyOf(process.pid))
  const before = used()
  const start = performance.now()
  await fewAtATime(files, 16, look)
  console.log(JSON.stringify({ all: performance.now() - start, used: used() - before }))`
