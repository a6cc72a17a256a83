// A picture of a bright 4K screen brought to ordinary colours, beside a plain copy of the same frame.
import { findingsOf } from './support/findings.mjs'
import { inFolder } from './support/in-folder.mjs'

export default async function capture() {
  await inFolder(async (_folder, compile) => {
    const program = await compile(OURS)
    console.log('3840 x 2160 pixels, median of 5 (aim: 1.1 times the copy):')
    // Read as half floats, 'even' is 1.0 throughout, 'film' climbs from 0.5 to just below 1.0 and
    // holds each value for 64 halves, which are 16 pixels, and 'noise' is any bit pattern,
    // infinities and NaN included.
    for (const picture of ['even', 'film', 'noise']) {
      const { ours, copy } = findingsOf(program, [picture])
      // A copy of 10 ms and 11 ms of ours print as 1.10. The aim is told and not enforced: no
      // ratio makes this function throw.
      const times = (ours / copy).toFixed(2)
      console.log(`  ${picture.padEnd(5)}  ${ours.toFixed(1)} ms, a copy ${copy.toFixed(1)} ms: ${times} times`)
    }
  })
}

/**
 * The copy and the conversion take turns within a round, so a slow spell of the machine touches
 * both. Six rounds less the first leave the five that the heading names. `W * 8` is the length of
 * a row in bytes: four channels of two bytes each, so 30,720 for 3840 pixels.
 */
const OURS = `
  import { median } from './bench/support/median.mjs'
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
  const usual = list => median(list.slice(1))
  console.log(JSON.stringify({ ours: usual(times.ours), copy: usual(times.copy) }))`
