// How soon the window comes, beside the bare browser with an empty page; what a call of the page takes; and what Velloran
// does while nobody sees it. Linux alone tells the last one.
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { application, end } from './support/application.mjs'
import { inFolder } from './support/in-folder.mjs'
import { median } from './support/median.mjs'
import { familyOf, processorMs } from './support/used-by-processes.mjs'

const BROWSER = process.env.VELLORAN_CHROMIUM ?? 'chromium'
const ROUNDS = 9
/**
 * Must be even, as the page takes entry CALLS / 2 of its sorted times.
 */
const CALLS = 1000
const SETTLED_MS = 30_000
const IDLE_MS = 20_000

/**
 * Reports from the first animation frame, which is taken for the first picture; the body sent is
 * not used.
 */
const EMPTY = `<script>requestAnimationFrame(() => fetch('/said', { method: 'POST', body: '0' }))</script>`
/**
 * Each call is awaited before the next, so a time is that of one call alone.
 */
const CALLING = `<script>(async () => {
  const took = []
  for (let call = 0; call < ${CALLS}; call++) {
    const start = performance.now()
    await velloranAPI.isDev()
    took.push(performance.now() - start)
  }
  fetch('/said', { method: 'POST', body: String(took.sort((a, b) => a - b)[${CALLS / 2}]) })
})()</script>`

export default async function window() {
  const page = await servedPage()
  try {
    const bare = []
    const ours = []
    // The two take turns, each in a new folder, so that no profile from an earlier round helps and
    // a drifting machine affects both.
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await inFolder(folder => untilEmptyPage(page, folder)))
      ours.push(await inFolder(folder => untilWindow(page, folder)))
    }
    const [plain, own] = [bare, ours].map(median)
    console.log(`from the start of the process to the first picture, median of ${ROUNDS}:`)
    console.log(`  the browser alone  ${plain.toFixed(0)} ms`)
    console.log(`  Velloran           ${own.toFixed(0)} ms, ${(own - plain).toFixed(0)} more (aim: at most 200)`)
    await inFolder(async folder => {
      // Set before the start, since the server hands out whatever html holds when the request
      // comes.
      page.html = CALLING
      const running = application(folder, { VELLORAN_URL: page.address }, ['--hidden'])
      // No await may come between the start and said: a report that finds no listener is dropped,
      // and this line would wait for ever.
      console.log(`a call of the page: ${Number(await page.said()).toFixed(2)} ms at the median (aim: under 1)`)
      if (process.platform === 'linux') {
        // Keeps the work of starting up out of the idle figure.
        await wait(SETTLED_MS)
        const used = () => processorMs(familyOf(running.pid))
        const before = used()
        await wait(IDLE_MS)
        // 60 ms of processor time within 20,000 ms give 0.003, printed as 0.30 %.
        const part = (used() - before) / IDLE_MS
        console.log(`with a hidden window it takes ${(part * 100).toFixed(2)} % of a core (aim: at most 0.3)`)
      }
      await end(running)
    })
  } finally {
    page.close()
  }
}

async function servedPage() {
  let heard
  // There is one listener at a time, and calling said again replaces it.
  const page = { html: '', said: () => new Promise(done => (heard = done)), close: () => server.close() }
  const server = createServer(async (request, answer) => {
    if (request.method === 'POST') heard?.(await text(request))
    answer.setHeader('content-type', 'text/html').end(request.method === 'POST' ? '' : page.html)
  })
  // Port 0 lets the system choose a free port, so the address is known only once the server
  // listens.
  await new Promise(listens => server.listen(0, '127.0.0.1', listens))
  page.address = `http://127.0.0.1:${server.address().port}/app`
  return page
}

async function untilEmptyPage(page, folder) {
  page.html = EMPTY
  const said = page.said()
  const start = performance.now()
  // Chromium does not start as root with its sandbox on; getuid is missing on Windows.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const words = ['--headless', '--no-first-run', `--user-data-dir=${folder}`, ...asRoot, page.address]
  // Detached makes the browser lead a process group of its own, which end needs because it kills
  // by the negative pid.
  const running = spawn(BROWSER, words, { stdio: 'ignore', detached: true })
  await said
  const took = performance.now() - start
  await end(running)
  return took
}

async function untilWindow(page, folder) {
  page.html = ''
  const log = join(folder, 'velloran', 'main.log')
  const start = performance.now()
  const running = application(folder, { VELLORAN_URL: page.address })
  // The log lies in this round's new folder, so a line from an earlier start cannot be found.
  while (!(existsSync(log) && readFileSync(log, 'utf8').includes('WINDOW VISIBLE'))) {
    // Without this, a program that exits before its window shows would leave the loop running for
    // ever.
    if (running.exitCode !== null) throw new Error('Velloran did not start')
    await wait(2)
  }
  const took = performance.now() - start
  await end(running)
  return took
}
