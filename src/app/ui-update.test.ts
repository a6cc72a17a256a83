import { createHash, generateKeyPairSync, type KeyObject } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../test/support/cloud.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { type Zipped, zipped } from '../../test/support/zip.ts'
import { setDesktopPlatform } from '../install/desktop-platform.ts'
import { resetForTests as forgetOrigins } from '../vault/cloud/origins.ts'
import { keyId, signManifest, signRetired, type UiManifest } from '../vault/rules/signed-ui.ts'
import { chooseUiAtLaunch, folderOf, noteUiBootSucceeded, resetForTests } from './ui-launch.ts'
import {
  checkForUiUpdate,
  manifestRefusal,
  retiredIds,
  rollbackRefusal,
  startUiUpdateLoop,
  stopUiUpdateLoop,
  uiTrust,
} from './ui-update.ts'

const PAGE = [
  { name: 'index.html', text: 'start' },
  { name: 'app/index.html', text: 'page' },
]
const keyPair = () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  return { open: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'), secret: privateKey }
}
const [ours, other, root] = [keyPair(), keyPair(), keyPair()]
const trust = { signing: [ours.open], root: ours.open }

/** What a downloads site answers; a number is the length that it claims without sending anything. */
const site = new Map<string, Buffer | number>()
const ENDLESS = -1
let hungUp = false
const asked: string[] = []
const server = createServer((request, response) => {
  const path = request.url!.split('?')[0]!
  asked.push(path)
  const answer = site.get(path)
  if (answer === ENDLESS) {
    response.writeHead(200)
    const more = () => void (response.write(' '.repeat(65_536)) ? setImmediate(more) : response.once('drain', more))
    response.on('close', () => (hungUp = true))
    more()
  } else if (typeof answer === 'number') {
    response.writeHead(200, { 'content-length': answer }).flushHeaders()
  } else response.writeHead(answer ? 200 : 404).end(answer)
})
await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

let data: string
let said: string[]
beforeEach(() => {
  vi.stubEnv('XDG_DATA_HOME', tempFolder('ui'))
  vi.stubEnv('VELLORAN_UI_MANIFEST', `http://127.0.0.1:${(server.address() as AddressInfo).port}/ui/latest.json`)
  vi.stubEnv('VELLORAN_CLIENT_VERSION', '1.0.0')
  data = join(process.env.XDG_DATA_HOME!, 'velloran')
  mkdirSync(data)
  said = []
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...values) => void said.push(values.join(' ')))
  }
  site.clear()
  asked.length = 0
  setDesktopPlatform(undefined)
  resetForTests()
})

function publish(build: string, seq: number, files: Zipped[] = PAGE, more: Partial<UiManifest> = {}): void {
  const bundle = zipped(files)
  const sha256 = createHash('sha256').update(bundle).digest('hex')
  const manifest = signManifest({ build, url: `${build}.zip`, sha256, seq, ...more }, ours.secret)
  site.set('/ui/latest.json', Buffer.from(JSON.stringify(manifest)))
  site.set(`/ui/${build}.zip`, bundle)
}

/** Publishes a build whose bundle is another one than its manifest says, or missing. */
function publishAs(bundle?: Buffer | number): void {
  publish('two', 6)
  if (bundle === undefined) site.delete('/ui/two.zip')
  else site.set('/ui/two.zip', bundle)
}

/** What the next start of the application serves, and whether its page comes up. */
function start(comesUp = true): string | null {
  const folder = chooseUiAtLaunch()
  if (comesUp) noteUiBootSucceeded()
  return folder && readFileSync(join(folder, 'app/index.html'), 'utf8')
}

test('a new interface is served from the next start on, and the one before goes, but nothing else', async () => {
  mkdirSync(join(data, 'vault'))
  publish('one', 1)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build: 'one' })
  expect(await checkForUiUpdate(trust)).toEqual({ updated: false })
  expect(asked.filter(path => path === '/ui/one.zip')).toHaveLength(1)
  expect(start()).toBe('page')
  const wrapped = PAGE.map(({ name, text }) => ({ name: `ui-2/${name}`, text: `${text} 2` }))
  publish('two', 1, wrapped)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build: 'two' })
  expect(start()).toBe('page 2')
  await expect.poll(() => existsSync(join(data, folderOf('one')))).toBe(false)
  expect(existsSync(join(data, 'vault'))).toBe(true)
})

const others = {
  signing: [generateKeyPairSync('ed25519').publicKey.export({ format: 'der', type: 'spki' }).toString('base64')],
  root: ours.open,
}
/** An application that came with an interface of its own. */
function installWith(seq: number): void {
  const resourcesPath = tempFolder('installed')
  mkdirSync(join(resourcesPath, 'ui'))
  writeFileSync(join(resourcesPath, 'ui/ui-build.json'), JSON.stringify({ seq }))
  setDesktopPlatform({ userDataDir: () => '', trash: async () => {}, isPackaged: false, resourcesPath })
  publish('two', seq - 1)
}

test.each([
  ['forged', () => publish('two', 2), others, "does not verify against this app's key"],
  ['old', () => publish('two', 4), trust, 'is older than the UI last applied here (4 < 5)'],
  ['older than the installed one', () => installWith(9), trust, "the UI this app's installer carries (8 < 9)"],
  ['for a later version', () => publish('two', 6, PAGE, { minAppVersion: '1.0.1' }), trust, 'needs app 1.0.1'],
  ['without its page', () => publish('two', 6, PAGE.slice(0, 1)), trust, 'no index.html and app/index.html'],
  ['path-breaking', () => publish('two', 6, [...PAGE, { name: '../x' }]), trust, 'an entry outside the bundle'],
  ['cut', () => publishAs(zipped(PAGE).subarray(0, 90)), trust, 'hash mismatch'],
  ['too large', () => publishAs(151 * 1024 * 1024), trust, 'bundle too large'],
  ['missing', () => publishAs(), trust, ''],
  ['no manifest', () => site.set('/ui/latest.json', Buffer.from('{"build":"x"}')), trust, 'missing build/url/sha256'],
])('an interface that is %s changes nothing', async (_what, make, trusted, why) => {
  publish('one', 5)
  await checkForUiUpdate(trust)
  start()
  const before = readdirSync(data).map(name => [name, name.endsWith('.json') && readFileSync(join(data, name), 'utf8')])
  make()
  expect(await checkForUiUpdate(trusted)).toEqual({ updated: false })
  expect(said.join('\n')).toContain(why)
  expect(
    readdirSync(data).map(name => [name, name.endsWith('.json') && readFileSync(join(data, name), 'utf8')]),
  ).toEqual(before)
  expect(start()).toBe('page')
})

test('an interface that is shown is left alone when it becomes the newest again', async () => {
  for (const [build, seq] of [
    ['one', 1],
    ['two', 2],
    ['one', 3],
  ] as const) {
    publish(build, seq)
    expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build })
    if (seq === 1) start()
  }
  expect(asked.filter(path => path === '/ui/one.zip')).toHaveLength(1)
  expect(start()).toBe('page')
})

test('an answer without an end is not waited for', async () => {
  site.set('/ui/latest.json', ENDLESS)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: false })
  await expect.poll(() => hungUp).toBe(true)
  publish('one', 1)
  site.set('/ui/ui-retired.json', ENDLESS)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build: 'one' })
})

test('a key that was taken back once stays so, also when a later list leaves it out', async () => {
  publish('one', 1)
  for (const id of [keyId(ours.open), '0'.repeat(16)]) {
    site.set('/ui/ui-retired.json', Buffer.from(JSON.stringify(signRetired([id], ours.secret))))
    expect(await checkForUiUpdate(trust)).toEqual({ updated: false })
  }
})

test('an installed application takes no keys from its environment', () => {
  vi.stubEnv('VELLORAN_UI_SIGNING_KEYS', ours.open)
  expect(uiTrust().signing).toEqual([ours.open])
  setDesktopPlatform({ userDataDir: () => '', trash: async () => {}, isPackaged: true, resourcesPath: '' })
  forgetOrigins()
  expect(uiTrust().signing).toEqual([])
  forgetOrigins()
})

test('an interface that fails to come up twice is given up, and not fetched again', async () => {
  publish('one', 1)
  await checkForUiUpdate(trust)
  expect([start(false), start(false), start(false)]).toEqual(['page', 'page', null])
  expect(said.at(-1)).toBe('[ui-update] downloaded UI one failed to boot twice, reverting to the bundled copy')
  expect(await checkForUiUpdate(trust)).toEqual({ updated: false })
  publish('two', 2)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build: 'two' })
  vi.stubEnv('VELLORAN_CLIENT_VERSION', '1.1.0')
  expect(start()).toBe(null)
  publish('one', 2)
  expect(await checkForUiUpdate(trust)).toEqual({ updated: true, build: 'one' })
})

test('a start that can write nothing, as on a full disk, keeps the newer interface', async () => {
  publish('one', 1)
  await checkForUiUpdate(trust)
  mkdirSync(join(data, `ui-current.json.${process.pid}.tmp`))
  expect([start(), start(), start()]).toEqual(['page', 'page', 'page'])
})

test('a damaged pointer means the copy that came with the application', () => {
  mkdirSync(join(data, 'vault'))
  writeFileSync(join(data, 'vault/index.html'), '')
  writeFileSync(join(data, 'ui-current.json'), JSON.stringify({ v: 1, dir: 'vault', build: 'x', appVersion: '1.0.0' }))
  expect(chooseUiAtLaunch()).toBe(null)
})

test('the application looks for an interface by itself after a few minutes', async () => {
  publish('one', 1)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    startUiUpdateLoop()
    vi.advanceTimersByTime(200_000)
    expect(asked).toEqual([])
    vi.advanceTimersByTime(200_000)
  } finally {
    vi.useRealTimers()
  }
  await expect.poll(() => asked).toContain('/ui/latest.json')
  stopUiUpdateLoop()
})

test('the local cloud publishes interfaces, and takes back a key', async () => {
  const cloud = await startCloud()
  for (const [name, value] of Object.entries(cloud.env)) vi.stubEnv(name, value)
  const page = tempFolder('page')
  mkdirSync(join(page, 'app'))
  for (const { name, text } of PAGE) writeFileSync(join(page, name), text)
  expect(await checkForUiUpdate()).toEqual({ updated: false })
  const build = cloud.publishInterface(page)
  expect(await checkForUiUpdate()).toEqual({ updated: true, build })
  expect(start()).toBe('page')

  const before = uiTrust()
  writeFileSync(join(page, 'app/index.html'), 'page 2')
  const newer = cloud.publishInterface(page)
  cloud.retireInterfaceKey()
  expect(await checkForUiUpdate(before)).toEqual({ updated: false })
  expect(said.join('\n')).toContain('(one is retired)')
  // Whoever has the key may keep the list of those taken back from us.
  await cloud.rule({ path: '/ui/ui-retired.json', status: 404 })
  expect(await checkForUiUpdate(before)).toEqual({ updated: false })
  expect(newer).not.toBe(build)
})

const plain = { build: 'b7', url: 'b7.zip', sha256: 'ab'.repeat(32), seq: 7 }
const signed = (more: Partial<UiManifest> = {}, key: KeyObject = ours.secret) =>
  signManifest({ ...plain, ...more }, key)

test.each<[string, UiManifest, string | null]>([
  ['as signed', signed(), null],
  ['with its digest in capitals', { ...signed(), sha256: plain.sha256.toUpperCase() }, null],
  ['with its sequence as a text', { ...signed(), seq: '7' }, null],
  ['with another address', { ...signed(), url: 'evil.zip' }, "does not verify against this app's key"],
  ['with a wider window', { ...signed({ maxAppVersion: '1.0.0' }), maxAppVersion: '9' }, "against this app's key"],
  ['by somebody else', signed({}, other.secret), "against this app's key"],
  ['without a sequence', signed({ seq: 0 }), 'names no sequence'],
  ['unsigned', { ...signed(), sig: '' }, 'is not signed'],
  ['with half a signature', { ...signed(), sig: 'abcd' }, 'is not an ed25519 signature'],
  ['with no signature', { ...signed(), sig: '?!' }, 'is not base64'],
])('a manifest %s: %s', (_what, manifest, refusal) => {
  const said = manifestRefusal(manifest, ['no key', ours.open])
  if (refusal === null) expect(said).toBe(null)
  else expect(said).toContain(refusal)
})

test('a key that was taken back signs nothing any more', () => {
  const retired = new Set([keyId(ours.open)])
  expect(manifestRefusal(signed(), [ours.open], retired)).toContain('(one is retired)')
  expect(manifestRefusal(signed({}, other.secret), [ours.open, other.open], retired)).toBe(null)
})

test('the list of retired keys counts only whole, and signed by the root key', () => {
  const list = signRetired([keyId(ours.open).toUpperCase(), keyId(other.open)], root.secret)
  expect(retiredIds(list, root.open)).toEqual([keyId(ours.open), keyId(other.open)].sort())
  expect(retiredIds(list, ours.open)).toBe(null)
  expect(retiredIds({ ...list, retired: [] }, root.open)).toBe(null)
  expect(retiredIds(signRetired(['abc'], root.secret), root.open)).toBe(null)
  expect(retiredIds(null, root.open)).toBe(null)
})

test.each<[Partial<UiManifest>, object, string | null]>([
  [{}, {}, null],
  [{ minAppVersion: '2.9.9', maxAppVersion: '2.10' }, {}, null],
  [{}, { lastSeq: 8 }, 'older than the UI last applied here (7 < 8)'],
  [{}, { bundledSeq: 9 }, "older than the UI this app's installer carries (7 < 9)"],
  [{ minAppVersion: '2.10.1' }, {}, 'b7 needs app 2.10.1 or newer'],
  [{ maxAppVersion: '2.9.9' }, {}, 'made for apps up to 2.9.9, and this one is newer (2.10.0)'],
])('%j where %j is known: %s', (more, facts, refusal) => {
  const said = rollbackRefusal(signed(more), { lastSeq: 7, bundledSeq: 0, appVersion: '2.10.0', ...facts })
  if (refusal === null) expect(said).toBe(null)
  else expect(said).toContain(refusal)
})
