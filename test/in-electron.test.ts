/*
 * Bundles an imitation of Electron into a program, lays the application out around it and runs the
 * whole as a process of its own. Tests reach into that process through a socket in the person's
 * data folder, which takes an expression and sends back its value as JSON; what the page itself
 * says is asked the same way, again and again until it fits. Each test has its own person and so
 * its own data. Within a test the steps build on each other, since each leaves the window, the
 * process or the files as the next one expects them.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { createConnection } from 'node:net'
import { dirname, join } from 'node:path'
import { buildSync } from 'esbuild'
import { expect, test, vi } from 'vitest'
import { startApplication } from './support/application.ts'
import { writeAt } from './support/folder-with.ts'
import { HOUSE, newPerson, type Person } from './support/person.ts'
import { tempFolder } from './support/temp-folder.ts'

const AS_PEOPLE_SEE_IT = {
  VELLORAN_UNSEEN: '',
  VELLORAN_LOCAL_UI: '',
  DISPLAY: ':imitated',
  // Whatever starts itself again ends with this.
  VELLORAN_STARTER: `${process.pid}`,
}

/** The application as an installer would lay it out; answers its program. `velloran` are files beside the application. */
function installed(velloran: Record<string, string> = {}): string {
  const folder = tempFolder('installed')
  const resources = join(folder, 'resources')
  const app = join(resources, 'app')
  for (const name of ['bin', 'dist', 'assets']) cpSync(join(HOUSE, name), join(app, name), { recursive: true })
  // Only linked, so the installed application runs with the checkout's own modules.
  symlinkSync(join(HOUSE, 'node_modules'), join(app, 'node_modules'))
  writeFileSync(join(app, 'package.json'), JSON.stringify({ type: 'module', main: 'bin/velloran.cjs' }))
  cpSync(join(HOUSE, 'resources'), resources, { recursive: true })
  // Copied after the resources, so these pages win over files of the same name in `ui`.
  cpSync(join(HOUSE, 'dist/stand-ins/page'), join(resources, 'ui'), { recursive: true })
  // Comes last, so a test's own file replaces a copied one: 'identity.json' ends up as
  // resources/velloran/identity.json.
  for (const [name, text] of Object.entries(velloran)) writeAt(join(resources, 'velloran', name), text)
  return electronIn(folder, 'velloran')
}

/** Its program takes signals from the process as Chromium does on Linux. */
const onLinux = test.runIf(process.platform === 'linux')

onLinux('installed, it shows its page, hears of later starts, and ends in order', async () => {
  const program = installed()
  const ann = newPerson('Ann')
  const projects = [{ path: join(ann.home, 'plans'), name: 'Plans' }]
  mkdirSync(join(ann.userData, 'vault'))
  // The project has to be listed before the first start, because the link opened further down
  // names it.
  writeFileSync(join(ann.userData, 'vault', 'projects.json'), JSON.stringify({ version: 8, projects }))
  const start = (...words: string[]) => startApplication(ann, words, AS_PEOPLE_SEE_IT, program)

  const first = start()
  await pageAnswers(ann, 'location.href', 'app://local/app/')
  await pageAnswers(
    ann,
    `velloranAPI.getThumbnail('${join(HOUSE, 'assets/icon.png')}', 64).then(it => it.slice(0, 15))`,
    'data:image/webp',
  )

  // One expression joined by commas, whose value is the final 0. Closing only hides the window:
  // the page goes on running and collects in `heard` what later starts bring.
  await pageAnswers(
    ann,
    'electronAPI.close(), heard = [], velloranAPI.onDeepLinkProject(({ path }) => heard.push(path)), 0',
    0,
  )
  await expect.poll(() => inElectron(ann, '[...windows][0].isVisible()')).toBe(false)
  // This second process ends at once with 0, and the first one, still running, gets the link and
  // shows its window.
  expect((await start('velloran://project/plans').ended).status).toBe(0)
  await pageAnswers(ann, 'heard', [projects[0]!.path])
  expect(await inElectron(ann, '[...windows][0].isVisible()')).toBe(true)

  // Somebody starts it again while it is still ending.
  await inElectron(ann, "tray.menu[2].click(), app.emit('second-instance', {}, [], '', { words: ['--hidden'] })")
  // The first process is gone, yet the same socket soon answers again: the start that came during
  // the ending was made up for by a new process. Its window stays hidden because the words handed
  // over held --hidden.
  expect((await first.ended).status).toBe(0)
  await pageAnswers(ann, 'location.href', 'app://local/app/')
  expect(await inElectron(ann, '[...windows][0].isVisible()')).toBe(false)
  // The Dock of a Mac shows it again.
  await inElectron(ann, "app.emit('activate')")
  expect(await inElectron(ann, '[...windows][0].isVisible()')).toBe(true)
  await inElectron(ann, 'tray.menu[2].click()')
  await first.logged('PROCESS EXIT code=0')
  const ends = ['before-quit', 'tray gone', 'will-quit', 'vault stopped']
  // Collects every one of these marks in the order of the log, so a missing, repeated or misplaced
  // one fails the test.
  expect(first.log().match(new RegExp(ends.join('|'), 'g'))).toEqual(ends)
})

onLinux('installed, its page goes nowhere else, no other one is let in, and an update has it begin anew', async () => {
  const cleo = newPerson('Cleo')
  // Another version on record makes this the first start after an update. The check of
  // `session.cleared` below rests on it.
  writeFileSync(join(cleo.userData, '.installed-version'), '0.0.9')
  const started = startApplication(cleo, [], AS_PEOPLE_SEE_IT, installed())
  await pageAnswers(cleo, 'location.href', 'app://local/app/')
  const [own, elsewhere] = ['app://local/app/', 'file:///etc/passwd']
  const inPage = (call: string) => inElectron(cleo, `[...windows][0].webContents.${call}`)

  const goes = (url: string, isMain: boolean) => inPage(`goes('will-frame-navigate', '${url}', ${isMain})`)
  expect([await goes(`${own}x`, true), await goes(elsewhere, true)]).toEqual([true, false])
  // An inner frame may show a page over https, but not one that this computer serves over plain
  // http.
  expect([await goes('https://films.example/', false), await goes('http://127.0.0.1:8000/', false)]).toEqual([
    true,
    false,
  ])
  expect(await inPage(`goes('will-redirect', '${elsewhere}', true)`)).toBe(false)
  expect(await inPage(`opens('${elsewhere}')`)).toEqual({ action: 'deny' })
  await started.logged('[openInBrowser] refused', 3)

  const asks = (frame: string) =>
    inElectron(cleo, `ipcMain.handlers.get('desktop:request')({ sender: {}, senderFrame: ${frame} }, 'zoom:get', [])`)
  // The handler is called directly with made-up frames, which lets the test try senders that a
  // real page could not easily produce.
  expect(await asks(`{ url: '${own}', parent: null }`)).toHaveProperty('value')
  // Each case breaks one condition: the right address in an inner frame, a top frame at another
  // address, and no frame at all.
  for (const frame of [`{ url: '${own}', parent: {} }`, `{ url: '${elsewhere}', parent: null }`, 'null']) {
    expect(await asks(frame), frame).toEqual({ error: expect.stringContaining('refused') })
  }
  const may = (media: string) =>
    inElectron(
      cleo,
      `new Promise(may => session.asks({}, 'media', may, { requestingUrl: '${own}', mediaTypes: ['${media}'] }))`,
    )
  // Address and permission are the same in both requests, so the kind of media alone decides.
  expect([await may('video'), await may('audio')]).toEqual([true, false])
  expect(await inElectron(cleo, `session.checks({}, 'geolocation', 'app://local', {})`)).toBe(false)

  expect(await inElectron(cleo, 'session.cleared')).toContain('localstorage')
  expect(await inElectron(cleo, 'switches')).not.toContain('remote-debugging-port')
  // pageAnswers may run its expression more than once; setting the same zoom again changes
  // nothing.
  await pageAnswers(cleo, 'velloranAPI.setSettings({ zoomFactor: 1.1 }).then(() => 1)', 1)
  // As the imitated key store marks what it has locked.
  expect(readFileSync(join(cleo.userData, 'settings.json'), 'utf8')).toMatch(/^v10/)
  await inElectron(cleo, 'tray.menu[2].click()')
  expect((await started.ended).status).toBe(0)
})

onLinux('a second install beside the ordinary one has an engine, data and a service of its own', async () => {
  const engine = `#!/usr/bin/env node\nrequire('${HOUSE}/bin/kelm')\n`
  const program = installed({ 'identity.json': '{"identity":"vesk"}', 'kelm/kelm': engine })
  const resources = join(dirname(program), 'resources')
  // The engine is a script started by its first line, so it needs the right to run.
  chmodSync(join(resources, 'velloran/kelm/kelm'), 0o755)
  const dora = newPerson('Dora')
  const env = { ...AS_PEOPLE_SEE_IT, VELLORAN_USER_DATA: '', VELLORAN_KELM_DIR: '', VELLORAN_SERVICE_AUTOSTART: '1' }
  // The identity ends the name of the data folder: `vesk` gives velloran-vesk.
  const userData = join(dora.home, '.local/share/velloran-vesk')
  // Runs the command that belongs to this install, not the checkout's. `env` is spread last, so it
  // wins over Dora's own values and matches what the window is started with.
  const quarn = (...words: string[]) =>
    execFileSync(process.execPath, [join(resources, 'app/bin/quarn'), ...words], {
      env: { ...process.env, ...dora.env, ...env },
      encoding: 'utf8',
    })
  mkdirSync(join(dora.home, 'plans'))
  expect(quarn('init', join(dora.home, 'plans'))).toContain('plans is a project now')

  // The helpers look for the socket under `userData`, so this copy of Dora points them to the
  // second install's folder.
  const atWindow = { ...dora, userData }
  const started = startApplication(atWindow, [], env, program)
  // The project made at the terminal shows up at the window, so both use the same data.
  await pageAnswers(atWindow, 'velloranAPI.vaultProjectsState().then(({ projects }) => projects.length)', 1)
  await expect.poll(() => quarn('service', 'status'), { timeout: 30_000 }).toContain('the service runs')
  await inElectron(atWindow, 'tray.menu[2].click()')
  await started.ended
  // The service is a process apart from the window and is stopped by a command of its own.
  quarn('service', 'stop')
  // Dora's ordinary data folder is still empty, so nothing of the second install went there.
  expect(readdirSync(dora.userData)).toEqual([])
})

onLinux('from a checkout, a signal ends it, and a graphics card that fails has it started again', async () => {
  const folder = tempFolder('electron')
  electronIn(folder)
  const ben = newPerson('Ben')
  // The electron package looks for its program in ELECTRON_OVERRIDE_DIST_PATH, which is why the
  // imitation there keeps the default name `electron`.
  const start = () =>
    startApplication(ben, [], { ...AS_PEOPLE_SEE_IT, ELECTRON_OVERRIDE_DIST_PATH: folder, VELLORAN_AGAIN: '75' })
  const first = start()
  const lost = "app.emit('child-process-gone', {}, { type: 'GPU', reason: 'crashed', exitCode: 1 })"
  await inElectron(ben, `${lost}, ${lost}`)
  // The program asks for another start by ending with the code it was given as VELLORAN_AGAIN. The
  // test then makes that start itself, for the same person, so that it can find what the first one
  // left.
  expect((await first.ended).status).toBe(75)

  const second = start()
  await second.logged('booting in GPU safe mode')
  await second.logged('search begun')
  second.process.kill()
  // kill() sends SIGTERM, which is signal 15, and 128 + 15 is 143.
  expect((await second.ended).status).toBe(143)
  expect(second.log()).toMatch(/SIGTERM: exiting 143\n.*PROCESS EXIT code=143/)
})

/** Puts a program into a folder that stands for Electron's own. */
function electronIn(folder: string, name = 'electron'): string {
  const program = join(folder, name)
  // The result is CommonJS, which has no import.meta, so __filename takes its place. It also lies
  // in a temporary folder from which koffi would not be found by name, so its full path is built
  // in.
  buildSync({
    entryPoints: [join(HOUSE, 'test/support/imitated-electron.ts')],
    outfile: program,
    bundle: true,
    format: 'cjs',
    platform: 'node',
    banner: { js: '#!/usr/bin/env node' },
    define: { 'import.meta.url': '__filename', KOFFI: JSON.stringify(createRequire(import.meta.url).resolve('koffi')) },
  })
  chmodSync(program, 0o755)
  return program
}

/** Runs an expression where `windows`, `tray`, `app`, `ipcMain`, `session` and `switches` are the program's own. */
function inElectron(person: Person, expression: string): Promise<unknown> {
  const ask = () =>
    new Promise((resolve, reject) => {
      // Pieces are gathered until the socket closes. An empty answer is passed on as it is,
      // because JSON.parse would throw on it.
      let answer = ''
      const socket = createConnection(join(person.userData, 'person.sock'), () => socket.write(expression))
      socket.on('data', text => (answer += text))
      // Whoever ends the program gets no answer.
      socket.on('error', reject).on('close', () => resolve(answer && JSON.parse(answer)))
    })
  // Each try opens a new connection, so a call made right after a start simply waits, for up to 30
  // seconds, until the program listens.
  return vi.waitFor(ask, 30_000)
}

/** Waits until the page of the main window answers an expression with this. */
const pageAnswers = (person: Person, expression: string, answer: unknown): Promise<void> =>
  expect
    .poll(() => inElectron(person, `[...windows][0].webContents.executeJavaScript(${JSON.stringify(expression)})`))
    .toEqual(answer)
