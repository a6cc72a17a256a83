import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { earlierUserDataDirs } from '../src/app/earlier-data.ts'
import { folderOf } from '../src/app/ui-launch.ts'
import { type Application, startApplication } from './support/application.ts'
import { startCloud } from './support/cloud.ts'
import { newPerson, type Person } from './support/person.ts'
import { tempFolder } from './support/temp-folder.ts'

/** Has the application serve a page from this computer, as one that it fetched earlier. */
function keepPage({ userData }: Person, { html }: TestPage): void {
  const dir = folderOf('test')
  for (const folder of [dir, `${dir}/app`]) {
    mkdirSync(join(userData, folder), { recursive: true })
    writeFileSync(join(userData, folder, 'index.html'), html)
  }
  const pointer = { v: 1, dir, build: 'test', appVersion: '0.1.0', booting: 0 }
  writeFileSync(join(userData, 'ui-current.json'), JSON.stringify(pointer))
}

/** The page keeps what it is told. */
const LISTENS = `
  window.heard = []
  velloranAPI.onSummonReceived(() => heard.push('summoned'))
  velloranAPI.onLauncherOpenTab(tab => heard.push(tab))
  velloranAPI.onDeepLinkProject(({ path }) => heard.push(path))
  velloranAPI.onOpenPathReady(async () => heard.push(await velloranAPI.takeOpenPath()))`

test('a second start ends at once, and the first one gets what it was started with', async () => {
  const ann = newPerson('ann')
  const page = await testPage(LISTENS)
  keepPage(ann, page)
  mkdirSync(join(ann.userData, 'vault'))
  const projects = [{ path: join(ann.home, 'plans'), name: 'Plans' }]
  writeFileSync(join(ann.userData, 'vault', 'projects.json'), JSON.stringify({ version: 8, projects }))
  const first = startApplication(ann, ['--hidden'])
  await page.run('')

  const second = startApplication(ann, ['velloran://project/plans'])
  expect((await second.ended).status).toBe(0)
  const heard = () => page.run<unknown[]>('return heard')
  const linked = ['summoned', 'sharing', projects[0]!.path]
  await expect.poll(heard).toEqual(linked)
  const elsewhere = { ...ann, home: ann.userData }
  expect((await startApplication(elsewhere, ['--open-path=.']).ended).status).toBe(0)
  await expect.poll(heard).toEqual([...linked, 'summoned', { path: ann.userData, isDir: true }])
  expect(first.log()).toContain('found the app running and left')

  // Closed, it goes on out of sight, and comes back with its page loaded anew.
  await page.run('electronAPI.close()')
  await startApplication(ann).ended
  await expect.poll(heard).toEqual(['summoned'])

  first.process.kill('SIGTERM')
  expect((await first.ended).status).toBe(143)
  expect(first.log()).toMatch(/SIGTERM: exiting 143\n.*PROCESS EXIT code=143/)
})

test('the window gets up again, whatever its page does', async () => {
  const page = await testPage()
  page.serves = 'nothing'
  const app = startApplication(newPerson('ann'), [], { VELLORAN_URL: page.address, VELLORAN_PACE: '0.05' })
  await app.logged('Main-frame load failed', 5)
  page.serves = 'an error'
  await app.logged('Main-frame load failed (503 HTTP error)', 2)
  page.serves = 'no answer'
  await app.logged('Load attempt wedged')
  page.serves = 'the page'
  expect(await page.run('return document.title')).toBe('test')

  await page.run('setTimeout(() => { for (;;); })')
  await app.logged('Renderer still unresponsive')
  expect(await page.run('return document.title')).toBe('test')

  const comesAnewAfter = async (loss: () => unknown) => {
    const asked = page.asked
    await loss()
    await expect.poll(() => page.asked).toBeGreaterThan(asked)
    expect(await page.run('return document.title')).toBe('test')
  }
  await comesAnewAfter(() => page.run("setTimeout(() => { location = 'about:blank' })"))
  await comesAnewAfter(() => execFileSync('pkill', ['-KILL', '-P', String(app.process.pid), 'chrom']))
})

test('a page that leaves while it loads opens the browser once', async () => {
  const page = await testPage("location = 'ftp://elsewhere/'")
  const app = startApplication(newPerson('ann'), [], { VELLORAN_URL: page.address, VELLORAN_PACE: '0.1' })
  await app.logged('[openInBrowser] refused')
  // A busy machine may have asked for it twice by now.
  const { asked } = page
  await wait(1500)
  expect(page.asked).toBe(asked)
})

test('a start with the computer shows nothing until somebody asks for the window', async () => {
  const ann = newPerson('ann')
  const page = await testPage()
  keepPage(ann, page)
  const app = startApplication(ann, ['--hidden'], { VELLORAN_PACE: '0.1' })
  // A page without a window has no outside.
  const width = () => page.run<number>('return outerWidth')
  await app.logged('deferred startup complete')
  expect(await width()).toBe(0)
  await startApplication(ann).ended
  await expect.poll(width).toBe(1200)
})

test('started several times at once, it takes over all that an earlier version kept', async () => {
  const ann = newPerson('ann')
  const env = { XDG_CONFIG_HOME: join(ann.home, '.config') }
  const [earlier] = earlierUserDataDirs(process.platform, { ...ann.env, ...env }, ann.home)
  mkdirSync(join(earlier!, 'vault', 'kept'), { recursive: true })
  for (let n = 0; n < 1000; n++) writeFileSync(join(earlier!, 'vault', 'kept', `${n}`), '')
  const starts = Array.from({ length: 4 }, () => startApplication(ann, [], env))
  await starts[0]!.logged('channels registered')
  await starts[0]!.logged('found the app running and left', 3)
  expect(readdirSync(join(ann.userData, 'vault', 'kept'))).toHaveLength(1000)
})

const stop = async (app: Application) => {
  app.process.kill('SIGTERM')
  await app.ended
}

test('a newer page is fetched from the cloud, served from the next start on, and works with what is here', async () => {
  const [cloud, page, ann] = [await startCloud(), await testPage(), newPerson('ann')]
  const folder = tempFolder('page')
  mkdirSync(join(folder, 'app'))
  for (const name of ['index.html', 'app/index.html']) writeFileSync(join(folder, name), page.html)
  const build = cloud.publishInterface(folder)
  const first = startApplication(ann, ['--hidden'], { ...cloud.env, VELLORAN_PACE: '0.01' })
  await first.logged(`[ui-update] staged build ${build}`)
  await stop(first)

  // An AI agent may have started it.
  const second = startApplication(ann, ['--hidden'], { ...cloud.env, CLAUDECODE: '1' })
  expect(await page.run('return document.title')).toBe('test')
  await expect
    .poll(() => JSON.parse(readFileSync(join(ann.userData, 'ui-current.json'), 'utf8')))
    .toMatchObject({ build, booting: 0 })

  const said = await page.run(`
    const api = velloranAPI
    electronAPI.setBootLook({ theme: 'dark', bg: '#10161a', ink: '#e3eaee' })
    await api.setSettings({ zoomFactor: 1.5 })
    await api.storeWrite('settings', '{"theme":"dark"}')
    await api.advancedShortcutsSet([{ id: 'x' }])
    const note = await api.stagedNote('# Plan')
    return [
      await api.zoomSet(0.9), await api.storeRead('settings'), (await api.advancedShortcutsGet()).shortcuts,
      await api.readFile(note.path), await api.updater.checkNow(), await api.updater.applyNow(),
      await api.writeFile('${ann.home}/.bashrc', 'x').catch(error => error.message),
    ]`)
  expect(said).toEqual([
    0.9,
    '{"theme":"dark"}',
    [{ id: 'x' }],
    '# Plan',
    { ok: true, dev: true },
    { ok: false, error: 'no newer version is ready to install' },
    expect.stringContaining('refused: that is a place that starts programs'),
  ])
  expect(existsSync(join(ann.home, '.bashrc'))).toBe(false)
  await page.run(`
    window.plans = (await velloranAPI.vaultCreateProject('Plans', '')).path
    await velloranAPI.writeFile(plans + '/plan.txt', 'pump')
    await velloranAPI.vaultSaveNow(plans, 'a pump', { all: true })`)
  const saves = () => page.run<object[]>('return (await velloranAPI.vaultHistoryPage(plans, null, 1)).rows')
  await expect.poll(saves).toHaveLength(1)
  expect((await saves())[0]).not.toHaveProperty('by')
  expect(JSON.parse(readFileSync(join(ann.userData, 'boot-look.json'), 'utf8')).bg).toBe('#10161a')
  await stop(second)
})

/** A page in the application's window that does what the test says. */
type TestPage = {
  /** Its document, for a folder that the application serves. */
  html: string
  /** Where it is served, for an application that is pointed there. */
  address: string
  /** What happens to requests for it from now on. */
  serves: 'the page' | 'an error' | 'nothing' | 'no answer'
  /** How often it was asked for. */
  asked: number
  /** Runs code in the page, once one is there, and answers what it returns. */
  run<Value>(code: string): Promise<Value>
}

/** The page asks for the next code, runs it, and brings its value with the next question. */
const script = (origin: string) => `
  const ask = async done => {
    const { id, code } = await (await fetch('${origin}/next', { method: 'POST', body: JSON.stringify(done) })).json()
    const tag = document.createElement('script')
    tag.textContent = 'window.todo = async () => {' + code + '}'
    document.head.append(tag)
    ask(await todo().then(value => ({ id, value }), error => ({ id, error: String(error) })))
  }
  ask({})`

/** `own` is a script that the page runs first. */
async function testPage(own = ''): Promise<TestPage> {
  const waiting = new Map<number, { code: string; resolve(value: never): void; reject(error: Error): void }>()
  const idle = new Set<ServerResponse>()
  let last = 0

  /** While one page makes way for another, both may ask, and nobody knows which of them will still answer. */
  const give = () => {
    const [next] = waiting
    if (!next) return
    const [id, { code }] = next
    for (const answer of idle) answer.end(JSON.stringify({ id, code }))
    idle.clear()
  }
  const server = createServer(async (request, answer) => {
    answer.setHeader('access-control-allow-origin', '*')
    if (request.url !== '/next') {
      page.asked++
      if (page.serves === 'nothing') request.socket.destroy()
      if (page.serves === 'an error') answer.writeHead(503, { 'content-type': 'text/html' }).end('<h1>Busy</h1>')
      if (page.serves === 'the page') answer.setHeader('content-type', 'text/html').end(html)
      return
    }
    const { id, value, error } = JSON.parse(await text(request)) as { id?: number; value?: never; error?: string }
    const asked = waiting.get(id!)
    waiting.delete(id!)
    if (error) asked?.reject(new Error(error))
    else asked?.resolve(value!)
    idle.add(answer)
    answer.on('close', () => idle.delete(answer))
    give()
  })
  await new Promise<void>(listens => server.listen(0, '127.0.0.1', listens))
  afterAll(() => {
    server.closeAllConnections()
    server.close()
  })
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const html = `<!doctype html><title>test</title><h1>test</h1><script>${own}</script><script>${script(origin)}</script>`

  const page: TestPage = {
    html,
    address: `${origin}/app`,
    serves: 'the page',
    asked: 0,
    run: code =>
      new Promise((resolve, reject) => {
        waiting.set(++last, { code, resolve, reject })
        give()
      }),
  }
  return page
}
