/*
 * Drives the film handlers as a page would, with a small script in the place of mpv and with
 * recorded Windows calls. A request goes through ask() to one FilmPlayers that the tests share,
 * which starts the script and talks to it over a pipe. What comes out is read from three places:
 * `told` for events to the page, `called` for calls to Windows, and the file `heard` for what mpv
 * was started with and told. Those are emptied before each test, after the page of the last one
 * has left. The real mpv comes last, because that test overwrites the script and the files beside
 * it.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { eventList } from '../../base/event-list.ts'
import { playerChannels } from '../../channels/player.ts'
import type { Change } from '../../desktop/desktop.ts'
import { playerHandlers } from '../../handlers/player.ts'
import { FilmPlayers } from './film-players.ts'
import type { WindowsCalls } from './windows-calls.ts'

const folder = tempFolder('films')
process.env.XDG_DATA_HOME = join(folder, 'data')
process.env.VELLORAN_PACE = '0.02'
const film = join(folder, 'film.mkv')
const heard = join(folder, 'heard')
/**
 * This is the first place where findMpv looks, as resourcesFolder is this folder, so an mpv
 * installed on the computer isn't taken instead.
 */
const program = join(folder, 'velloran', 'mpv', 'mpv.exe')

/** Answers as mpv does, as far as a film needs it, and writes down what it is told. */
const MPV = `#!${process.execPath}
  const { appendFileSync } = require('node:fs')
  const note = value => appendFileSync(${JSON.stringify(heard)}, JSON.stringify(value) + '\\n')
  note({ started: process.argv.slice(2) })
  const pipe = process.argv.find(word => word.startsWith('--input-ipc-server=')).split('=')[1]
  const serve = socket => {
    const say = said => socket.write(JSON.stringify(said) + '\\n')
    let rest = ''
    socket.on('data', bytes => {
      const lines = (rest + bytes).split('\\n')
      rest = lines.pop()
      for (const line of lines) {
        const { command, request_id } = JSON.parse(line)
        note({ command })
        const [word, name, value] = command
        if (word === 'loadfile') ['file-loaded', 'playback-restart'].forEach(event => say({ event }))
        if (word === 'set_property') say({ event: 'property-change', name, data: value })
        if (word === 'get_property' && name === 'pause') continue
        if (request_id) say(name === 'speed' ? { request_id, error: 'success', data: 1 } : { request_id, error: 'property unavailable' })
        else say({ request_id: 0, error: 'success' })
        if (name === 'speed' && value === 9) process.exit()
      }
    })
    socket.on('error', () => {})
  }
  setTimeout(() => require('node:net').createServer(serve).listen(pipe), 50)
`

/** The page's window is 1,500 pixels wide on the screen. */
const called: string[] = []
/**
 * Any name asked for gives a function, so new Windows calls need no entry here, but they are
 * answered like the rest.
 */
const calls = new Proxy({} as Record<string, unknown>, {
  get: (_calls, name: string) => {
    // Only the numbers among the arguments are noted; buffers and other objects leave no trace in
    // `called`.
    return (...values: unknown[]) => {
      // A RECT is four 32-bit numbers: left, top, right, bottom. The right edge thus lies at byte
      // 8, and 1500 there makes a page of width 1000 count 1.5 pixels for each of its own.
      if (name === 'GetClientRect') (values[1] as Buffer).writeInt32LE(1500, 8)
      else if (name !== 'asRule') called.push(`${name} ${values.filter(value => typeof value === 'number').join(' ')}`)
      // 77 marks the film's window and 5 every other thing created, so the expected calls below
      // can name them. The 1 lets the remaining calls count as successful.
      return name === 'CreateWindowExW' ? 77 : name.startsWith('Create') ? 5 : 1
    }
  },
}) as unknown as WindowsCalls

const changes = eventList<[page: number, what: Change]>()
const gone = eventList<[]>()
const ended = eventList<[]>()
const window = {
  page: { id: 3, zoom: 1 },
  is: { full: false },
  // As on a real desktop, the window tells of its change itself. `full` is set before that, since
  // listeners may read it at once.
  act: (what: string) => {
    window.is.full = what === 'full'
    changes.tell(3, what as Change)
  },
  handle: () => new Uint8Array(8),
}
const desktop = {
  facts: { resourcesFolder: folder, applicationFolder: folder },
  windows: () => [window],
  screen: { primary: () => ({ scale: 1.5 }) },
  // Listeners for any event of the desktop end up in `ended`, which afterAll tells.
  on: (_event: string, act: () => void) => ended.on(act),
}
let told: unknown[][] = []
/**
 * The page number must equal the id of the window's page and the number that `changes` tells, or
 * the film would not follow this window.
 */
const person = {
  page: 3,
  tell: (_event: unknown, ...payload: unknown[]) => void told.push(payload),
  whenGone: gone.on,
}
const handlers = playerHandlers(
  new FilmPlayers({ desktop: desktop as never, onWindowChange: changes.on, platform: 'win32', calls: () => calls }),
)

/** As a page calls it: the arguments pass the channel's marks. */
function ask(name: keyof typeof handlers, ...sent: unknown[]): unknown {
  // The first mark is skipped, so the others line up with what was sent. An argument left out
  // reaches its mark as undefined.
  const [, ...marks] = playerChannels[name].marks as readonly ((sent: unknown) => unknown)[]
  const run = handlers[name] as (...taken: unknown[]) => unknown
  return run(person, ...marks.map((mark, at) => mark(sent[at])))
}
type Noted = { started?: string[]; command?: unknown[] }
/**
 * The file ends in a line break, and the empty piece after it has to go, because JSON.parse fails
 * on empty text.
 */
const noted = (): Noted[] =>
  readFileSync(heard, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line))
const started = () => noted().flatMap(({ started }) => (started ? [started] : []))
const said = () => noted().flatMap(({ command }) => (command ? [command] : []))
const fullScreens = () => told.filter(([, name]) => name === 'fullscreen')
/**
 * The second hole has only an x. It adds no region to the film's shape, as the exact list of calls
 * in the first test shows.
 */
const PLACE = { x: 100, y: 10, w: 400, h: 200, vw: 1000, holes: [{ x: 110, y: 20, w: 10, h: 10, r: 2 }, { x: 1 }] }

beforeAll(() => {
  // The name of a pipe on Windows is that of a file here, beside the program.
  process.chdir(folder)
  for (const place of ['velloran/mpv', 'velloran/mpv-ui', 'data/velloran']) {
    mkdirSync(join(folder, place), { recursive: true })
  }
  // Empty files will do for the script: filmMeans only looks whether they exist. With the clip
  // there, a player warms up by loading it instead of sending stop.
  for (const name of ['velloran_controls.lua', 'warm.mkv']) writeFileSync(join(folder, 'velloran', 'mpv-ui', name), '')
  writeFileSync(film, 'film')
  writeFileSync(program, MPV)
  // The program is started by its first line, which names this Node, and that needs the right to
  // execute.
  chmodSync(program, 0o755)
})
// The page leaves first, so that what its players do while ending is wiped with the rest. Clearing
// `gone` then keeps old listeners from being told again in the next test.
beforeEach(() => {
  gone.tell()
  gone.clear()
  told = []
  called.length = 0
  writeFileSync(heard, '')
})
afterAll(() => {
  ended.tell()
  process.chdir('/')
})

test('a film is loaded as the page wants it and put over its place', async () => {
  expect(handlers.available()).toBe(true)
  // The values are out of range or too fine on purpose: volume 250 becomes 100, start 12.345
  // becomes +12.35 and gamma 7.4 becomes 7.
  const id = await ask('open', film, PLACE, { volume: 250, start: 12.345, prefs: { sound: '5.1', gamma: 7.4 } })
  await expect.poll(() => told).toContainEqual([id, 'loaded'])
  const [words] = started()
  const commands = said()
  expect(words).toEqual(expect.arrayContaining(['--wid=77', '--gamma=7', '--audio-channels=5.1']))
  expect(commands.filter(([word]) => word === 'observe_property')).toHaveLength(11)
  expect(commands).toEqual(
    expect.arrayContaining([
      ['set_property', 'volume', 100],
      ['set_property', 'audio-channels', '5.1'],
      ['script-message-to', 'velloran_controls', 'prefs', 'accurate', '5.1'],
      ['set_property', 'start', '+12.35'],
      ['set_property', 'cache-secs', 3600],
      ['loadfile', film, 'replace'],
    ]),
  )
  // Everything is multiplied by 1.5: 100, 10, 400 and 200 become 150, 15, 600 and 300.
  expect(called).toContain('SetWindowPos 77 0 150 15 600 300 80')
  // Holes count from the film's corner: (110 - 100) * 1.5 = 15, and the far edge is 20 * 1.5 = 30,
  // plus one as Windows leaves out the last row and column. The radius 2 gives a corner 2 * 2 *
  // 1.5 = 6 wide.
  expect(called.filter(call => /Rgn/.test(call))).toEqual([
    'CreateRectRgn 0 0 600 300',
    'CreateRoundRectRgn 15 15 31 31 6 6',
    'CombineRgn 5 5 5 4',
    'SetWindowRgn 77 5',
  ])
  // The same place with the same holes must not build the region again.
  called.length = 0
  ask('rect', id, PLACE)
  expect(called.some(call => /Rgn/.test(call))).toBe(false)
  // The width 1.5 is under the 2 that place() asks for; the others give no scale or no whole
  // place. The list is emptied in each round, so every case has to hide the film by itself.
  for (const hidden of [{ ...PLACE, vw: 0 }, { ...PLACE, w: 1.5 }, { x: 1 }, null]) {
    called.length = 0
    ask('rect', id, hidden)
    expect(called).toContain('SetWindowPos 77 0 0 0 0 0 151')
  }
})

test('the next film of a page starts in the player that rests, for as long as that waits', async () => {
  const first = await ask('open', film, PLACE)
  ask('close', first)
  const second = await ask('open', film, PLACE)
  expect(second).toBeGreaterThan(first as number)
  await expect.poll(() => told).toContainEqual([second, 'loaded'])
  expect(started()).toHaveLength(1)
  ask('close', second)
  // Nobody opens a film now, so the resting player ends by itself, and the next film needs a
  // second process.
  await expect.poll(() => called).toContain('DestroyWindow 77')
  await ask('open', film, PLACE)
  await expect.poll(started).toHaveLength(2)
})

test('a page steers its own film with the commands of its buttons alone', async () => {
  const id = await ask('open', film, PLACE)
  // The first four may pass. The other five must be dropped: a property, three commands and a
  // colour that the page has no right to or that aren't well formed.
  const commands: unknown[][] = [
    ['set_property', 'volume', 50],
    ['seek', 10, 'relative'],
    ['escape'],
    ['corners', '#00ff00', 8],
    ['set_property', 'path', '/etc/passwd'],
    ['loadfile', '/etc/passwd'],
    ['run', 'sh'],
    ['quit'],
    ['corners', 'red', 8],
  ]
  for (const command of commands) ask('command', id, command)
  for (const other of [(id as number) + 1, String(id), null]) ask('command', other, ['seek', 99])
  const steer = handlers.command as (...values: unknown[]) => void
  // This goes round ask(), with the right film but another page, so the refusal has to come from
  // the handler and not from a mark.
  steer({ ...person, page: 4 }, id, ['seek', 99])
  // The script handles its lines in order. Once this answer is there, whatever was sent before it
  // has been noted, and a missing command is really missing.
  expect(await ask('get', id, 'speed')).toEqual({ ok: true, data: 1 })
  const all = said()
  const at = all.findIndex(([word, name, value]) => word === 'set_property' && name === 'volume' && value === 50)
  // Redraws are left out because a timer sends them again after a moment, which may fall anywhere
  // between the page's commands.
  expect(all.slice(at).filter(([word, ...more]) => word !== 'get_property' && more[1] !== 'redraw')).toEqual([
    ['set_property', 'volume', 50],
    ['seek', 10, 'relative'],
    ['script-message-to', 'velloran_controls', 'escape'],
    ['script-message-to', 'velloran_controls', 'corners', '#00ff00', '8'],
  ])
  // Three ways to fail: mpv itself refuses sid, path is refused before mpv is asked, and the
  // script leaves pause without an answer until the wait runs out.
  expect(await ask('get', id, 'sid')).toEqual({ ok: false, error: 'property unavailable' })
  expect(await ask('get', id, 'path')).toEqual({ ok: false, error: "not a film's property the page may read" })
  expect(await ask('get', id, 'pause')).toEqual({ ok: false, error: 'mpv did not answer' })
})

test.each([
  'https://example.com/film.mkv',
  'file:///etc/passwd',
  // On another computer, as Windows reads it.
  `/${film}`,
  '\\\\server\\share\\film.mkv',
  '/missing.mkv',
  'http://127.0.0.1:80/film.mkv',
  '',
  null,
])('%s is not played', async source => {
  expect(await ask('open', source, PLACE)).toBeNull()
  expect(said()).toEqual([])
})

test('the window goes to full screen with the film, and back unless it was there before', async () => {
  const id = await ask('open', film, PLACE)
  const full = (yes: boolean) => ask('command', id, ['set_property', 'fullscreen', yes])
  full(true)
  await expect.poll(() => window.is.full).toBe(true)
  // The window leaves full screen without the film having asked. The film must follow, but not act
  // on the window a second time.
  window.act('unfull')
  await expect.poll(() => said().at(-1)).toEqual(['set_property', 'fullscreen', false])
  // Now the window is in full screen before the film, which is what #setFull remembers when the
  // film goes there.
  window.act('full')
  full(true)
  await expect.poll(() => fullScreens()).toHaveLength(3)
  full(false)
  await expect.poll(() => fullScreens()).toHaveLength(4)
  // The window is dealt with before the page is told, so after the fourth event a wrong step back
  // would already show.
  expect(window.is.full).toBe(true)
})

test('a page hears when its film ends by itself, and a page that leaves takes its films along', async () => {
  const id = await ask('open', film, PLACE)
  ask('command', id, ['set_property', 'speed', 9])
  await expect.poll(() => told).toContainEqual([id, 'exit'])
  expect(called).toContain('DestroyWindow 77')
  called.length = 0
  await ask('open', film, PLACE)
  // This plans further placings after 80 and 350 ms, and the wait of 400 ms below outlasts both.
  changes.tell(3, 'resized')
  gone.tell()
  // What was still to be done for the window's new size is not done to a window that is gone.
  await new Promise(resolve => setTimeout(resolve, 400))
  expect(called.at(-1)).toBe('DestroyWindow 77')
  // Not awaited, so the page leaves while its film is still being opened; the answer is then null
  // instead of an id.
  const opening = ask('open', film, PLACE)
  gone.tell()
  expect(await opening).toBeNull()
})

test('the real mpv understands all of it', async () => {
  const scene = (colour: string, seconds: number) => `av://lavfi:color=${colour}:size=64x48:rate=10:duration=${seconds}`
  const make = (file: string, of: string) =>
    execFileSync('mpv', ['--no-config', '--msg-level=all=no', of, `--o=${file}`, '--ovc=libvpx', '--of=matroska'])
  make(film, scene('red', 20))
  make(join(folder, 'velloran', 'mpv-ui', 'warm.mkv'), scene('black', 1))
  writeFileSync(
    join(folder, 'velloran', 'mpv-ui', 'velloran_controls.lua'),
    ['prefs', 'scale', 'redraw', 'menu']
      .map(
        word => `mp.register_script_message('${word}', function(...)
        local file = io.open('${heard}', 'a')
        file:write('{"command":["${word}","' .. table.concat({...}, '","') .. '"]}\\n')
        file:close()
      end)`,
      )
      .join('\n'),
  )
  // What the system or this older release lacks is left out.
  const lacking = ['wid', 'vo', 'osd-fonts-dir', 'background-color', 'target-colorspace-hint', 'd3d11-output-csp']
  // The file keeps its right to execute, as it is only overwritten. With exec, mpv takes over the
  // shell's process, so that kill() reaches mpv itself.
  writeFileSync(
    program,
    `#!/bin/bash
    words=()
    for word in "$@"; do case $word in ${[...lacking, 'd3d11-output-format'].map(name => `--${name}=*`).join('|')}) ;; *) words+=("$word");; esac; done
    exec mpv "\${words[@]}" --vo=null --ao=null`,
  )
  const first = await ask('open', film, PLACE, { start: 5 })
  await expect.poll(() => told).toContainEqual([first, 'loaded'])
  // 20 seconds at 10 pictures each are 200, and the last begins at 19.9.
  await expect.poll(() => ask('get', first, 'duration')).toMatchObject({ ok: true, data: 19.9 })
  await expect.poll(() => told.some(([, name, at]) => name === 'time-pos' && Number(at) >= 5)).toBe(true)
  // Without the pause, the place would run on past 12 before it is asked for.
  ask('command', first, ['set_property', 'pause', true])
  ask('command', first, ['seek', 12, 'absolute'])
  await expect.poll(() => ask('get', first, 'time-pos')).toMatchObject({ ok: true, data: 12 })
  await expect
    .poll(() => said())
    .toEqual(
      expect.arrayContaining([
        ['prefs', 'accurate', 'auto'],
        ['redraw', ''],
      ]),
    )

  ask('close', first)
  const second = await ask('open', film, PLACE)
  await expect.poll(() => told).toContainEqual([second, 'loaded'])
  await expect.poll(() => told.some(([id, name]) => id === second && name === 'time-pos')).toBe(true)
})
