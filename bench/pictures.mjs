// Thumbnails of photographs through the picture decoder, beside the same work asked of the image library itself.
import { spawnSync } from 'node:child_process'
import { linkSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { inFolder } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

const ROUNDS = 5

export default async function pictures(count = 1000) {
  await inFolder(async (folder, compile) => {
    const photographs = await taken(folder, count)
    const ours = await compile(OURS)
    const direct = await compile(DIRECT)
    const times = { ours: [], direct: [], again: [] }
    for (let round = 0; round < ROUNDS; round++) {
      times.direct.push(run(direct, photographs, folder, round).all)
      const { all, again } = run(ours, photographs, folder, round)
      times.ours.push(all)
      times.again.push(again)
    }
    // Round by round, since other programs slow down both of one round.
    const ratio = median(times.ours.map((ms, round) => ms / times.direct[round]))
    const [own, plain, again] = [times.ours, times.direct, times.again].map(median)
    console.log(`${count} photographs of 12 megapixels, median of ${ROUNDS}:`)
    console.log(`  the image library alone  ${(plain / 1000).toFixed(1)} s`)
    console.log(`  through the decoder      ${(own / 1000).toFixed(1)} s, ${ratio.toFixed(2)} times (aim: 1.1)`)
    console.log(`  a second look            ${(again / count).toFixed(2)} ms each (aim: under 2)`)
  })
}

/** A few pictures with the grain of real ones, under many names. */
async function taken(folder, count) {
  const names = []
  for (let n = 0; n < Math.min(8, count); n++) {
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
    linkSync(join(folder, `taken-${n % 8}.jpg`), names[n])
  }
  return names
}

const OURS = `
  import { stillThumbnail } from './src/media/pictures/thumbnails.ts'
  import { endPictureDecoder } from './src/media/pictures/picture-decoder.ts'
  const files = process.argv.slice(2)
  const stay = setInterval(() => {}, 1000)
  await stillThumbnail(files[0], 32)
  const look = async () => {
    const start = performance.now()
    const answers = await Promise.all(files.map(file => stillThumbnail(file, 192)))
    if (answers.includes(null)) throw new Error('a thumbnail is missing')
    return performance.now() - start
  }
  console.log(JSON.stringify({ all: await look(), again: await look() }))
  endPictureDecoder()
  clearInterval(stay)`

const DIRECT = `
  import sharp from 'sharp'
  import { fewAtATime } from './src/base/few-at-a-time.ts'
  const files = process.argv.slice(2)
  const look = file => sharp(file, { failOn: 'none' }).autoOrient()
    .resize({ width: 192, height: 192, fit: 'inside', withoutEnlargement: true }).webp({ quality: 80, effort: 2 }).toBuffer()
  await look(files[0])
  const start = performance.now()
  await fewAtATime(files, 16, look)
  console.log(JSON.stringify({ all: performance.now() - start }))`

function run(program, files, folder, round) {
  const env = { ...process.env, UV_THREADPOOL_SIZE: '16', HOME: folder, XDG_DATA_HOME: join(folder, `data-${round}`) }
  const done = spawnSync(process.execPath, [program, ...files], {
    env,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  return JSON.parse(done.stdout)
}
