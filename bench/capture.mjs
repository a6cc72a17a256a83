// A picture of a bright 4K screen brought to ordinary colours, beside a plain copy of the same frame.
import { spawnSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundleText } from '../tasks/bundle-text.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')

export default async function capture() {
  const place = join(HOUSE, 'dist', 'bench', `capture-${process.pid}`)
  try {
    const program = await bundleText(OURS, join(place, 'ours.mjs'))
    console.log('3840 x 2160 pixels, median of 5 (aim: 1.1 times the copy):')
    for (const picture of ['even', 'film', 'noise']) {
      const done = spawnSync(process.execPath, [program, picture], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      const { ours, copy } = JSON.parse(done.stdout)
      const times = (ours / copy).toFixed(2)
      console.log(`  ${picture.padEnd(5)}  ${ours.toFixed(1)} ms, a copy ${copy.toFixed(1)} ms: ${times} times`)
    }
  } finally {
    rmSync(place, { recursive: true, force: true })
  }
}

const OURS = `
  import { toneMapFp16BT709ToBgra8 } from './src/hdr-capture/tone-map.ts'
  const [W, H] = [3840, 2160]
  const halves = new Uint16Array(W * H * 4)
  const looks = { even: () => 0x3c00, film: i => 0x3800 + ((i >> 6) & 1023), noise: () => Math.random() * 65536 }
  const look = looks[process.argv[2]]
  for (let i = 0; i < halves.length; i++) halves[i] = look(i)
  const frame = new Uint8Array(halves.buffer)
  const times = { ours: [], copy: [] }
  const time = (name, work) => {
    const start = performance.now()
    work()
    times[name].push(performance.now() - start)
  }
  for (let round = 0; round < 6; round++) {
    time('copy', () => new Uint8Array(frame))
    time('ours', () => toneMapFp16BT709ToBgra8(frame, W * 8, W, H))
  }
  // The first round only warms up.
  const median = list => list.slice(1).sort((a, b) => a - b)[2]
  console.log(JSON.stringify({ ours: median(times.ours), copy: median(times.copy) }))`
