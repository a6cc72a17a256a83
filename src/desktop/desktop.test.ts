// What the layer promises, in a real window of the host that this machine has. These tests know only the interface, and the
// person before the window. `node tasks/desktop-in-electron.mjs` runs them inside Electron.
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type PersonAtWindow, personAtWindow, type SeenPage } from '../../test/support/person-at-window.ts'
import { testDesktop } from '../../test/support/test-desktop.ts'
import type { Caller, Desktop, Window } from './desktop.ts'

// These limits cover whole tests and hooks. An expect.poll inside them keeps its own, separate
// limit.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 })

/** By `eval` the tests speak with the page. */
const POLICY =
  "default-src 'self' 'unsafe-inline' 'unsafe-eval'; connect-src 'self' http://127.0.0.1:*; frame-src 'self' http://127.0.0.1:*"
/**
 * The title is what the person finds the window by, and the input takes the dropped file. The
 * inline script runs while the document is parsed, so `early` holds the theme only if the bridge
 * was ready by then.
 */
const PAGE = `<title>Page</title><input type=file><script>window.early = testAPI?.look.theme</script>`

/**
 * The tests share this one window and run in order. One that leads the page elsewhere therefore
 * loads /app/a/b again before it ends, or the next would start from a foreign page.
 */
let desktop: Desktop
let close: () => Promise<void>
let person: PersonAtWindow
let window: Window
let seen: SeenPage
/** What the window's rules were told, and which other pages the browser asked for. */
const told: string[] = []
/**
 * Paths that reached the local server. A navigation that was refused in time leaves no entry here.
 */
const asked: string[] = []
let other: string

/**
 * Each path plays one kind of site: /hangs never gets an answer and keeps its load pending,
 * /sends-on redirects to /end, /loops blocks its page with an endless script, and any other path
 * is a plain page.
 */
const server = createServer((request, answer) => {
  asked.push(request.url!)
  if (request.url === '/hangs') return
  if (request.url === '/sends-on') return answer.writeHead(302, { location: '/end' }).end()
  answer.setHeader('content-type', 'text/html')
  // The application's page has another origin than this server. Without this header its fetch of
  // /media would reject instead of giving 200.
  answer.setHeader('access-control-allow-origin', '*')
  answer.end(`<title>Elsewhere</title>${request.url === '/loops' ? '<script>for (;;);</script>' : ''}`)
})

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so `other` can be put together only once the server
  // listens.
  await new Promise<void>(up => server.listen(0, '127.0.0.1', up))
  other = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Patience of 1500 ms is shorter than the 4000 ms that late.json takes, so a page waiting for
  // that file outlasts it. With the bridge in frames, a frame's call gets as far as the guard and
  // is refused there.
  const settings = { bridgeInFrames: true, patienceMs: 1500 }
  const opened = await testDesktop({ test: 'src/desktop/bridge-for-tests.ts' }, settings)
  desktop = opened.desktop
  close = opened.close
  const { channels } = desktop
  channels.guard(refusal)
  // The values come back as one array, which is why `testAPI.echo(2)` is expected to give `[2]`.
  channels.answer('echo', (_caller, ...values: unknown[]) => values)
  channels.answer('fail', () => {
    throw new Error('no such project')
  })
  // An array with a property of its own: JSON would keep the row and drop engineMs.
  channels.answer('rows', () => Object.assign([{ a: 1 }], { engineMs: 7 }))
  channels.hear('look', () => ({ theme: 'dark' }))
  // Paths ending in .json get data and any others get PAGE, so a test can make up a path and still
  // find the title, the input and the policy there.
  desktop.serveApp(async address => {
    if (address.endsWith('late.json')) await wait(4000)
    return address.endsWith('.json')
      ? Response.json({ a: 1 })
      : new Response(PAGE, { headers: { 'content-type': 'text/html', 'content-security-policy': POLICY } })
  })
  window = desktop.openWindow({
    bounds: { width: 1200, height: 860 },
    look: 'main',
    shown: true,
    bridge: 'test',
    keys: [
      { key: 'f5', act: () => told.push('F5') },
      { key: 'w', ctrl: true, act: () => told.push('Ctrl W') },
    ],
    rules: {
      // The pattern has two separate halves: an address that begins with the application's origin,
      // or one that ends in /sends-on. The redirect's first address thus passes, while /end, where
      // it leads, is refused.
      mayGo(address, main) {
        // Noted before the decision, so that refused addresses can be waited for as well.
        told.push(`${main ? 'goes' : 'frame goes'} to ${address}`)
        return /^app:\/\/local\/|\/sends-on$/.test(address)
      },
      newWindow: address => told.push(`new window ${address}`),
      loaded: address => told.push(`loaded ${address}`),
      failed: ({ number, main }) => told.push(`failed ${number} ${main}`),
      // Electron says one or the other of a page that was ended.
      gone: reason => told.push(`gone ${reason.replace('killed', 'crashed')}`),
      stuck: yes => told.push(`stuck ${yes}`),
      said: (_level, text) => told.push(`said ${text}`),
      titled: title => told.push(`titled ${title}`),
      touched: () => told.push('touched'),
    },
  })
  // The load comes before the person, who looks for the window by the title that this page brings.
  await window.page.load('app://local/app/a/b')
  person = await personAtWindow(opened.folder)
  seen = await person.window('Page')
})
// The optional calls matter when the setup failed halfway. Connections are cut first because
// requests for /hangs are never answered and would keep the server from closing.
afterAll(async () => {
  person?.leave()
  server.closeAllConnections()
  server.close()
  await close?.()
})
beforeEach(() => {
  // Emptied in place: the window's rules and the server hold on to these same arrays.
  told.length = 0
  asked.length = 0
})

/** Only the page itself, and only from its own place. */
function refusal({ address, main }: Caller): string | undefined {
  // A returned text is the reason for a refusal, and undefined lets the call through. The order
  // decides which reason is given: a frame inside the page hears that it is a frame, whatever its
  // address.
  if (address === undefined) return 'the frame is gone'
  if (!main) return 'a frame may not call'
  // The slash after the host keeps out longer host names that merely begin with "local"; the bare
  // origin has none and is compared whole.
  return address.startsWith('app://local/') || address === 'app://local' ? undefined : `${address} may not call`
}

/**
 * The value of the last expression comes back, and a promise is waited for. Many scripts end in `;
 * 0` so that the call neither waits for something unfinished nor tries to send back a function.
 */
const inPage = (expression: string) => window.page.run('eval', expression)
/**
 * Looks for a whole entry, not a part of one, and passes at once if the entry is already there.
 * Tests that expect the same line twice must empty `told` in between.
 */
const hears = (what: string) => expect.poll(() => told, { interval: 10 }).toContain(what)

test('a page gets its answers whole, also what JSON would lose', async () => {
  // The values are examined inside the page, after their way there and back. What this returns is
  // plain enough to survive the trip to the test: the bytes become '255 0' and the date its 5 ms.
  const look = `([a, b, c, d, e]) => [a === undefined, b, 'a' in c, c.$, d instanceof Uint8Array && d.join(' '), e.getTime()]`
  const values = 'undefined, null, { a: undefined, $: 1 }, new Uint8Array([255, 0]), new Date(5)'
  expect(await inPage(`testAPI.echo(${values}).then(${look})`)).toEqual([true, null, true, 1, '255 0', 5])
  expect(await inPage('testAPI.ask("rows").then(rows => rows.engineMs)')).toBe(7)
  expect(await inPage('testAPI.ask("fail").catch(error => error.message)')).toBe('no such project')
  // A function can't be copied between processes. The hosts word that error differently, so either
  // word will do.
  expect(await inPage('testAPI.echo(() => 1).catch(error => error.message)')).toMatch(/function|cloned/)
  expect(await inPage('testAPI.ask("nobody").catch(error => error.message)')).toMatch(/No handler/)
})

test('what the page waits for is there before its first script', async () => {
  expect(await inPage('early')).toBe('dark')
})

test('messages keep their order, and pushes reach the page until it has enough', async () => {
  const notes: number[] = []
  desktop.channels.hear('note', (_caller, note: number) => void notes.push(note))
  await inPage('for (let i = 0; i < 50; i++) testAPI.tell("note", i)')
  await expect.poll(() => notes).toEqual(Array.from({ length: 50 }, (_, i) => i))
  // Undeclared names become globals of the page and outlive this call, so later scripts can read
  // `got` and call `enough`, which ends the listening.
  await inPage('got = []; enough = testAPI.onEvent((...values) => got.push(values)); 0')
  window.page.push('event', 'id', 'pause', true)
  window.page.push('event')
  await expect.poll(() => inPage('got')).toEqual([['id', 'pause', true], []])
  await inPage('enough(); 0')
  window.page.push('event', 1)
  // The echo is sent after the push, so its answer gives a push that wrongly came through time to
  // arrive. Reading the length at once could pass too early.
  expect(await inPage('testAPI.echo(1).then(() => got.length)')).toBe(2)
})

test('app://local is served with its policy, and media come from this computer', async () => {
  expect(await inPage('fetch("/x.json").then(answer => answer.json())')).toEqual({ a: 1 })
  expect(await inPage(`fetch('${other}/media').then(answer => answer.status)`)).toBe(200)
  expect(await inPage('fetch("https://elsewhere.invalid/").catch(error => error.name)')).toBe('TypeError')
  expect(window.page.address).toBe('app://local/app/a/b')
})

test('a page goes nowhere that its owner refuses, and nothing is asked there', async () => {
  await inPage(`location.href = '${other}/away'; 0`)
  await hears(`goes to ${other}/away`)
  await inPage(
    `{ const frame = document.createElement('iframe'); frame.src = '${other}/frame'; document.body.append(frame) }`,
  )
  await hears(`frame goes to ${other}/frame`)
  await inPage(`location.href = 'mailto:a@b.c'; 0`)
  await hears('goes to mailto:a@b.c')
  expect(await inPage(`window.open('${other}/new')`)).toBeNull()
  await hears(`new window ${other}/new`)
  await inPage(`document.body.insertAdjacentHTML('beforeend', '<a target=_blank href="${other}/blank">Blank</a>')`)
  await seen.click('Blank')
  await hears(`new window ${other}/blank`)
  // That nothing happens can't be polled for. The pause gives a request that slipped through time
  // to reach the server.
  await new Promise(later => setTimeout(later, 200))
  expect(asked).toEqual([])
  expect(desktop.windows()).toHaveLength(1)
  expect(await inPage('location.pathname')).toBe('/app/a/b')
})

test('a page that is sent on comes nowhere either, but for the loads of its owner', async () => {
  await inPage(`location.href = '${other}/sends-on'; 0`)
  await hears(`goes to ${other}/end`)
  expect(asked).toEqual(['/sends-on'])
  expect(await inPage('location.pathname')).toBe('/app/a/b')
  // A load by the owner may follow the same redirect that was refused to the page, and the address
  // is then the one it ended at.
  await window.page.load(`${other}/sends-on`)
  expect(window.page.address).toBe(`${other}/end`)
  await window.page.load('app://local/app/a/b')
})

test('a frame in the page, a data page and a page of another site may not call', async () => {
  // The frame's document has a testAPI because of bridgeInFrames. Its call is refused for not
  // being the main frame, before its address is looked at.
  const frame = `new Promise(said => {
    const frame = document.createElement('iframe')
    frame.srcdoc = 'x'
    frame.onload = () => frame.contentWindow.testAPI.echo(1).catch(error => said(error.message))
    document.body.append(frame)
  })`
  expect(await inPage(frame)).toBe('a frame may not call')
  await window.page.load('data:text/html,<title>Starting</title>')
  // The guard refuses this address, so the page gets null for its look, though the bridge itself
  // is there.
  expect(await inPage('[testAPI.look, testAPI.address]')).toEqual([null, 'data:text/html,<title>Starting</title>'])
  expect(await inPage('testAPI.echo(1).catch(error => error.message)')).toMatch(/may not call/)
  await window.page.load(`${other}/foreign`)
  expect(await inPage('testAPI.echo(1).catch(error => error.message)')).toBe(`${other}/foreign may not call`)
  expect(await inPage('testAPI.look')).toBeNull()
  await window.page.load('app://local/app/a/b')
})

test('a page that goes elsewhere during a call leaves the next one nothing of it', async () => {
  // The handler hands out its resolver, so the test decides when the call is answered: after the
  // page that asked is gone.
  let answer = (_value: string) => {}
  let from: Caller | undefined
  desktop.channels.answer('slow', caller => {
    from = caller
    return new Promise(resolve => {
      answer = resolve
    })
  })
  await inPage('testAPI.ask("slow"); 0')
  // The next load must wait until the handler has been called, or there would be no open call to
  // leave behind.
  await expect.poll(() => from?.address).toBe('app://local/app/a/b')
  await window.page.load(`${other}/next`)
  await inPage('got = []; testAPI.onEvent(value => got.push(value)); 0')
  answer('secret')
  // The caller still carries the address from the time of the call, not that of the page now
  // shown.
  expect(from?.address).toBe('app://local/app/a/b')
  window.page.push('event', 'later')
  // 'later' was pushed after the late answer, so finding it alone shows that 'secret' didn't come
  // before it.
  await expect.poll(() => inPage('got')).toEqual(['later'])
  await window.page.load('app://local/app/a/b')
})

test('keys of the main process never reach the page; others do, and both are noticed', async () => {
  await inPage('keys = []; addEventListener("keydown", event => keys.push(event.key)); 0')
  await seen.press('F5')
  await seen.press('Ctrl+w')
  await seen.press('w')
  // Touching is told ahead of the key's own action. The last w has no Ctrl, matches neither key of
  // the window and goes on to the page.
  await expect.poll(() => told).toEqual(['touched', 'F5', 'touched', 'Ctrl W', 'touched'])
  expect(await inPage('keys')).toEqual(['w'])
  // An event made by a script is no person's touch. The echo after it gives a wrong message time
  // to arrive before the three are counted.
  await inPage('document.body.dispatchEvent(new MouseEvent("mousedown", { bubbles: true })); 0')
  await inPage('testAPI.echo(1)')
  expect(told.filter(what => what === 'touched')).toHaveLength(3)
})

test('the path of a file that was picked, and none of anything else', async () => {
  await seen.drop('input', ['/etc/hostname'])
  expect(await inPage('testAPI.pathOf(document.querySelector("input").files[0])')).toBe('/etc/hostname')
  expect(await inPage('testAPI.pathOf(new File([], "made up"))')).toBe('')
})

test('titles that the page sets are all heard, and its console', async () => {
  // The console line is written last and waited for first; by then both titles should have been
  // told, though they were set in one go.
  await inPage('document.title = "one"; document.title = "two"; console.log("said", 1); 0')
  await hears('said said 1')
  expect(told.filter(line => line.startsWith('titled'))).toEqual(['titled one', 'titled two'])
})

test('a load says how it ended: replaced, stopped or failed', async () => {
  // The catch is attached at once and turns the rejection into its number, to be compared later.
  const replaced = window.page.load(`${other}/hangs`).catch(error => error.number)
  await expect.poll(() => asked).toContain('/hangs')
  expect(window.page.loading).toBe(true)
  await window.page.load('app://local/app/next')
  expect(await replaced).toBe(-3)
  const stopped = window.page.load(`${other}/hangs`).catch(error => error.number)
  // The second request for /hangs; the load in between was served by the application and never
  // reached this server.
  await expect.poll(() => asked.length).toBe(2)
  window.page.stop()
  expect(await stopped).toBe(-3)
  expect(window.page.loading).toBe(false)
  told.length = 0
  // Listening and closing again yields a port where nobody answers, so the connection is refused.
  const nobody = createServer().listen(0, '127.0.0.1')
  await once(nobody, 'listening')
  const { port } = nobody.address() as AddressInfo
  nobody.close()
  expect(await window.page.load(`http://127.0.0.1:${port}/`).catch(error => error.number)).toBe(-102)
  // Of loads that were replaced or stopped, not each host tells.
  expect(told.filter(what => what !== 'failed -3 true')).toEqual(['failed -102 true'])
  await window.page.load('app://local/app/a/b')
})

test('from a page that its owner loaded nobody goes back to the one before', async () => {
  await window.page.load('app://local/app/before')
  await window.page.load('app://local/app/a/b')
  // Three loads or more have gone through this window, yet its history holds one entry: an owner's
  // load replaces the one before.
  await expect.poll(() => inPage('history.length')).toBe(1)
})

test('a page that crashes or hangs is told of, and works again after a reload', async () => {
  window.page.crash()
  await hears('gone crashed')
  window.page.reload()
  await hears('loaded app://local/app/a/b')
  expect(await inPage('testAPI.echo(2)')).toEqual([2])
  // Of a page that is being debugged, as by these tests, Electron says nothing more.
  if (!desktop.facts.needsBrowser) return
  // The first round left 'gone crashed' and the loaded line behind, which would satisfy the waits
  // below at once.
  told.length = 0
  // The script never returns, so this promise can settle only when the page is ended; it is
  // awaited last.
  const endless = seen.run('for (;;);').catch(() => {})
  await hears('stuck true')
  window.page.crash()
  await hears('gone crashed')
  window.page.reload()
  await hears('loaded app://local/app/a/b')
  expect(await inPage('testAPI.echo(3)')).toEqual([3])
  await endless
})

test('a page that did not get the processor is not taken for one that hangs', async () => {
  // The third argument, false, makes the request synchronous: the page's thread stands still for
  // about 4000 ms, well past the patience of 1500, but without using the processor.
  const waits = `(it => { it.open('GET', '/late.json', false); it.send(); return it.status })(new XMLHttpRequest())`
  expect(await inPage(waits)).toBe(200)
  expect(told).not.toContain('stuck true')
})

test('a page that hangs while it loads ends also on its way elsewhere', async () => {
  if (!desktop.facts.needsBrowser) return
  const loops = window.page.load(`${other}/loops`).catch(() => {})
  await hears('stuck true')
  const next = window.page.load(`${other}/next`).catch(() => {})
  await expect.poll(() => asked).toContain('/next')
  // That the next address was requested is no sign of life from the page, which still loops.
  expect(told).not.toContain('stuck false')
  window.page.crash()
  await hears('gone crashed')
  await Promise.all([loops, next])
  await window.page.load('app://local/app/a/b')
  expect(await inPage('testAPI.echo(4)')).toEqual([4])
  seen = await person.window('Page')
})

test('zoom makes the page smaller, and pictures show it', async () => {
  window.page.zoom = 1.25
  // 1200 divided by 1.25 is 960: the window keeps its size and the page has fewer of its own
  // pixels.
  await expect.poll(() => inPage('innerWidth')).toBe(960)
  window.page.zoom = 1
  await expect.poll(() => inPage('innerWidth')).toBe(1200)
  await inPage('document.body.style.background = "#f00"; 0')
  const picture = await window.page.picture()
  // The last four bytes are the bottom right pixel: opaque red, so the picture reaches the far
  // corner.
  expect([picture.width, [...picture.rgba.slice(-4)]]).toEqual([1200, [255, 0, 0, 255]])
})

test('a hidden window keeps its page at work, and shows it again', async () => {
  const changes: string[] = []
  const second = desktop.openWindow({
    bounds: { width: 700, height: 500 },
    look: 'plain',
    shown: false,
    bridge: 'test',
    changed: what => changes.push(what),
  })
  await second.page.load('app://local/app/second')
  expect(second.is).toMatchObject({ there: true, shown: false })
  expect(await second.page.run('eval', 'testAPI.echo(innerWidth)')).toEqual([700])
  second.act('show')
  expect(second.is.shown).toBe(true)
  // The same path and width as before it was shown: showing the window must not lose its page.
  expect(await second.page.run('eval', 'location.pathname + innerWidth')).toBe('/app/second700')
  second.act('hide')
  expect(await second.page.run('eval', 'testAPI.echo(location.pathname)')).toEqual(['/app/second'])
  second.act('show')
  await second.page.run('eval', 'resizeTo(600, 450); 0')
  await expect.poll(() => changes).toContain('resized')
  // Hiding and showing must bring back the size that the page gave itself, not the 700 by 500 it
  // was opened with.
  second.act('hide')
  second.act('show')
  expect(await second.page.run('eval', '[outerWidth, outerHeight]')).toEqual([600, 450])
  second.act('destroy')
  expect(second.is.there).toBe(false)
  // One 'shown' for each of the three times it was shown. Hiding adds no 'closed', which comes
  // from destroy alone.
  expect(changes.filter(what => what === 'shown' || what === 'closed')).toEqual(['shown', 'shown', 'shown', 'closed'])
  // Timers and late answers may still turn to its page.
  second.page.push('event')
  second.page.reload()
  second.page.zoom = 1
  expect(second.page.loading).toBe(false)
})

test('a window that is closed and shown again while its page loads has that page', async () => {
  const second = desktop.openWindow({ bounds: { width: 700, height: 500 }, look: 'plain', shown: true, bridge: 'test' })
  const path = () => second.page.run('eval', 'location.pathname')
  await second.page.load('app://local/app/one')
  const loaded = second.page.load('app://local/app/two')
  second.act('hide')
  await loaded
  expect(await path()).toBe('/app/two')
  const replaced = second.page.load(`${other}/hangs`).catch(error => error.number)
  await expect.poll(() => asked).toContain('/hangs')
  // The reload replaces the pending load, which ends with -3, and returns to /app/two, the last
  // page that had arrived.
  second.page.reload()
  expect(await replaced).toBe(-3)
  second.act('show')
  expect(await path()).toBe('/app/two')
  second.act('destroy')
})

test('a person answers boxes and choosers, and closing one is a no', async () => {
  // The operating system's own are out of a test's reach.
  if (!desktop.facts.needsBrowser) return
  const box = {
    kind: 'warning',
    title: 'Asked',
    text: 'Run it?',
    detail: 'A line of what it runs.\n'.repeat(12),
    buttons: ['Run it', 'Cancel'],
    cancel: 1,
    standard: 1,
  } as const
  const answer = desktop.ask({ ...box, buttons: [...box.buttons] }, window)
  const asked = await person.window('Asked')
  // The height that doesn't fit. Zero means the box has grown enough to show the twelve lines
  // without scrolling.
  const below = `(all => all.scrollHeight - all.clientHeight)(document.querySelector('p'))`
  await expect.poll(() => asked.run(below)).toBe(0)
  await asked.click('Run it')
  // The answer is the index of the button, here 0 for 'Run it'; closing the next box gives 1, its
  // `cancel`.
  expect(await answer).toBe(0)
  const closed = desktop.ask({ ...box, buttons: [...box.buttons] })
  await (await person.window('Asked')).close()
  expect(await closed).toBe(1)
  const chosen = desktop.choose({ what: 'folder', title: 'Choose one', start: '/usr', button: 'Take it' })
  const chooser = await person.window('Choose one')
  await chooser.click('share', 2)
  // The chooser lists the parts of the path it has come to, starting from /usr.
  await chooser.sees('/\nusr\nshare')
  await chooser.click('Take it')
  expect(await chosen).toEqual(['/usr/share'])
})

test('a page may do what the rule allows, and what it stored can be forgotten', async () => {
  // Set before the load, because permissions may be settled for a whole origin ahead of its page.
  // The page asks for 'clipboard-write', which the rule knows as 'clipboard-sanitized-write'.
  desktop.permit(({ name, address }) => name === 'clipboard-sanitized-write' && address!.startsWith('app://local'))
  await window.page.load('app://local/app/a/b')
  const allowed = (name: string) =>
    inPage(`navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`)
  expect([await allowed('clipboard-write'), await allowed('geolocation')]).toEqual(['granted', 'denied'])
  await inPage('localStorage.mine = 1; 0')
  await desktop.clearPages()
  window.page.reload(true)
  await hears('loaded app://local/app/a/b')
  expect(await inPage('localStorage.mine')).toBeUndefined()
})

test('a question of the page itself does not stop it', async () => {
  // There, the operating system shows it.
  if (desktop.facts.needsBrowser) expect(await inPage('confirm("Really?")')).toBe(false)
  // This handler would normally have the person asked whether to leave. A load by the owner must
  // get through without that.
  await inPage('onbeforeunload = event => event.preventDefault(); 0')
  await window.page.load('app://local/app/other')
  expect(window.page.address).toBe('app://local/app/other')
})
