// What the media server adds to reading a film: from this disk, and from a cloud at the end of a usual line.
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { findingsOf } from './support/findings.mjs'
import { HOUSE, inFolder } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

export default async function films() {
  await inFolder(async (folder, compile) => {
    const film = join(folder, 'film.mp4')
    // The length of 240 s has to stay above the furthest place that SEEKING jumps to, which is 221
    // s. A shorter film would turn those seeks into jumps to its end.
    const picture = 'av://lavfi:testsrc2=duration=240:size=1280x720:rate=24'
    // At 24 pictures a second, g=120 puts at most 5 s between key pictures, so a seek usually has
    // to decode some pictures before it can show its own. The bitrate of 6000k over 240 s aims at
    // about 180 MB.
    const form = ['--ovc=libx264', '--ovcopts=b=6000k,preset=ultrafast,g=120']
    execFileSync('mpv', ['--no-config', '--msg-level=all=no', picture, `--o=${film}`, ...form])
    // SEEKING also takes HOME as the folder of the desktop it opens, so what that keeps there goes
    // away from the person's own home.
    const env = { ...process.env, HOME: folder, XDG_DATA_HOME: folder }
    // The film is the first argument of both programs, and further words follow it, so the page
    // scripts arrive in SEEKING as process.argv[3].
    const run = async (text, ...words) => findingsOf(await compile(text), [film, ...words], env)
    const read = await run(READING)
    const [own, plain] = [read.own, read.plain].map(median)
    console.log(`a file of ${read.mb} MB, median of ${read.own.length}:`)
    console.log(`  a plain file stream       ${plain.toFixed(0)} ms`)
    // Below 1 the media server beats the plain stream: 60 ms against 120 ms prints 0.50. The ratio
    // is told and not judged.
    console.log(`  through the media server  ${own.toFixed(0)} ms, ${(own / plain).toFixed(2)} times (aim: 0.5)`)

    // Runs after READING has ended, so the two never share the disk or the processor. The page
    // scripts have to lie in this folder already, as nothing in this function puts them there.
    const sought = await run(SEEKING, join(HOUSE, 'dist', 'page-scripts'))
    console.log('a film that lies in the cloud, 4 MB/s away, medians:')
    for (const [what, name] of [
      ['its first picture', 'first'],
      ['a seek', 'seeks'],
    ]) {
      // `first` is one number for each showing and `seeks` a list of ten. flatMap keeps the
      // numbers and spreads the lists, so over three showings the medians are of 3 first pictures
      // and of 30 seeks.
      const [relayed, direct, again] = ['relayed', 'direct', 'again'].map(way =>
        median(sought[way].flatMap(one => one[name])),
      )
      // The ratio sets the relay's first showing against the direct one. `again` is the same
      // relayed address shown a second time, and is printed without a ratio.
      const ratio = (relayed / direct).toFixed(2)
      console.log(`  ${what}: the browser asks the cloud ${direct.toFixed(0)} ms, the relay ${relayed.toFixed(0)} ms,`)
      console.log(`    ${ratio} times (aim: 1.1), and once more ${again.toFixed(0)} ms`)
    }
  })
}

/**
 * Both servers live in this process and listen on this machine, and curl reads from each in turn.
 * One read goes unmeasured first, so that the film is likely in the system's cache before the nine
 * pairs begin. A read counts only when curl received exactly as many bytes as the film has,
 * because a broken answer would look fast. curl tells seconds, hence the 1000. The open servers
 * would keep the process alive, so it has to exit by itself.
 */
const READING = `
  import { createReadStream, statSync } from 'node:fs'
  import { createServer } from 'node:http'
  import { execFile } from 'node:child_process'
  import { fileAddress } from './src/media/streaming/media-server.ts'
  console.log = () => {}
  const film = process.argv[2]
  const size = statSync(film).size
  const server = createServer((_request, response) => createReadStream(film).pipe(response)).listen(0, '127.0.0.1')
  await new Promise(ready => server.once('listening', ready))
  const plain = 'http://127.0.0.1:' + server.address().port
  const own = await fileAddress(film)
  // Whoever reads has a process of its own, as a browser has.
  const timed = address => new Promise((done, failed) => {
    execFile('curl', ['-s', '-o', '/dev/null', '-w', '%{time_total} %{size_download}', address], (error, out) => {
      const [seconds, bytes] = out.split(' ').map(Number)
      bytes === size ? done(seconds * 1000) : failed(error)
    })
  })
  const times = { own: [], plain: [], mb: Math.round(size / 2 ** 20) }
  await timed(own)
  for (let n = 0; n < 9; n++) {
    times.plain.push(await timed(plain))
    times.own.push(await timed(own))
  }
  process.stdout.write(JSON.stringify(times))
  process.exit()`

/**
 * The made cloud sends 40,000 bytes at a time at 4,000 bytes a ms. A piece that starts 400,000
 * bytes in is due at 100 ms, so when 70 ms have passed it waits 30. An open range such as
 * `bytes=1000-` runs to the film's last byte. Each direct showing has a query of its own and each
 * relayed one a new stream, so neither finds an earlier showing under its address. Backslashes
 * before `d`, `$` and inner backticks are for this outer text: without them it would fill in or
 * end the inner ones too early.
 */
const SEEKING = `
  import { readFileSync } from 'node:fs'
  import { createServer } from 'node:http'
  import { setTimeout as wait } from 'node:timers/promises'
  import { openDesktop } from './src/desktop/open.ts'
  import { addressOfStream } from './src/media/streaming/media-server.ts'
  import { registerStream } from './src/media/streaming/streams.ts'
  console.log = () => {}
  const film = readFileSync(process.argv[2])
  // 4 MB a second with 20 ms to the first byte, for each who asks.
  const cloud = createServer(async (request, response) => {
    await wait(20)
    const [, from, to] = /bytes=(\\d+)-(\\d*)/.exec(request.headers.range ?? 'bytes=0-')
    const [start, end] = [Number(from), Math.min(Number(to || Infinity), film.length - 1)]
    response.writeHead(206, {
      'content-type': 'video/mp4', 'accept-ranges': 'bytes',
      'content-range': \`bytes \${start}-\${end}/\${film.length}\`, 'content-length': end - start + 1,
    })
    const began = performance.now()
    for (let at = start; at <= end && !response.destroyed; at += 40_000) {
      response.write(film.subarray(at, Math.min(at + 40_000, end + 1)))
      const ahead = (at - start) / 4_000 - (performance.now() - began)
      if (ahead > 0) await wait(ahead)
    }
    response.end()
  }).listen(0, '127.0.0.1')
  await new Promise(ready => cloud.once('listening', ready))
  const url = 'http://127.0.0.1:' + cloud.address().port + '/film.mp4'

  const folder = process.env.HOME
  const desktop = openDesktop({
    name: 'Films', version: '1', folder, applicationFolder: folder, resourcesFolder: folder, unseen: true,
    pageScripts: process.argv[3], end: () => process.exit(),
  })
  desktop.channels.guard(() => undefined)
  desktop.serveApp(() => new Response('<body></body>', { headers: { 'content-type': 'text/html' } }))
  const window = desktop.openWindow({ bounds: { width: 1000, height: 700 }, look: 'plain', shown: true })
  await window.page.load('app://local/')
  const watched = address => window.page.run('eval', \`(async () => {
    const film = document.createElement('video')
    film.muted = true
    document.body.replaceChildren(film)
    const heard = what => new Promise((yes, no) => {
      film.addEventListener(what, yes, { once: true })
      film.addEventListener('error', () => no(new Error(film.error.message)), { once: true })
    })
    const began = performance.now()
    film.src = \${JSON.stringify(address)}
    await heard('loadeddata')
    const first = performance.now() - began
    const seeks = []
    for (const at of [203, 47, 161, 93, 131, 71, 183, 23, 221, 113]) {
      const start = performance.now()
      film.currentTime = at
      await heard('seeked')
      seeks.push(performance.now() - start)
    }
    film.removeAttribute('src')
    film.load()
    return { first, seeks }
  })()\`)
  const stream = async n => {
    const id = registerStream('film:' + n, 'video/mp4', async () => ({ ok: true, url, expires: Date.now() + 3_600_000 }))
    return addressOfStream(id, 'film.mp4')
  }
  const times = { direct: [], relayed: [], again: [] }
  for (let n = 0; n < 3; n++) {
    times.direct.push(await watched(url + '?' + n))
    const relayed = await stream(n)
    times.relayed.push(await watched(relayed))
    await wait(3000)
    times.again.push(await watched(relayed))
  }
  process.stdout.write(JSON.stringify(times))
  desktop.quit()`
