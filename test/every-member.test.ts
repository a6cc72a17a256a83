import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { project, text, textOrEmpty, texts } from '../src/channels/marks.ts'
import { frameChannels, groupedChannels, pageChannels } from '../src/channels/page-channels.ts'
import { person, type Table } from '../src/channels/table.ts'
import type { Box } from '../src/desktop/desktop.ts'
import { start } from '../src/main/start.ts'
import { member, startCloud } from './support/cloud.ts'
import { hostedProject } from './support/hosted-project.ts'
import { become, HOUSE } from './support/person.ts'
import { testDesktop } from './support/test-desktop.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const alone = { VELLORAN_MIN_FREE_BYTES: '0', VELLORAN_SERVICE_AUTOSTART: '0', VELLORAN_LOCAL_UI: '1' }
become({ ...ann, env: { ...ann.env, ...alone } })

let folder = ''
let close = async () => {}
let load: (address: string) => Promise<void>
/** Runs code in the page of the whole application, whose person closes every box. */
let inPage: <Value>(code: string) => Promise<Value>

beforeAll(async () => {
  folder = (await hostedProject(cloud, ann, 'plans', { 'a.txt': 'a', 'docs/b.txt': 'b' })).folder
  const resourcesFolder = join(ann.home, 'resources')
  mkdirSync(join(resourcesFolder, 'ui', 'app'), { recursive: true })
  for (const file of ['index.html', 'app/index.html']) {
    writeFileSync(join(resourcesFolder, 'ui', file), '<title>page</title>')
  }
  const open = await testDesktop({ page: 'src/bridge/page.ts', connector: 'src/bridge/connector.ts' })
  close = open.close
  const nothing = async () => {}
  const desktop = {
    ...open.desktop,
    ask: async (box: Box) => box.cancel,
    choose: async () => [],
    shell: { ...open.desktop.shell, openAddress: nothing, openPath: nothing, showInFolder() {} },
  }
  await start({ desktop, install: { isPackaged: false, version: '0.1.0', applicationFolder: HOUSE, resourcesFolder } })
  inPage = async code => (await open.desktop.windows()[0]!.page.run('eval', code)) as never
  load = address => open.desktop.windows()[0]!.page.load(address)
  await vi.waitFor(async () => expect(await inPage('document.title')).toBe('page'), 30_000)
})
afterAll(() => close())

/** Where the page finds each table's members. */
const PLACES: [string, Table][] = [
  ['electronAPI', frameChannels],
  ['velloranAPI', pageChannels],
  ...Object.entries(groupedChannels).map(([group, table]): [string, Table] => [`velloranAPI.${group}`, table]),
]
/** They end the page, or wait for the person's browser. */
const NOT_HERE = new Set(['electronAPI.close', 'velloranAPI.shareAuthBrowser'])

const members = PLACES.flatMap(([place, table]) =>
  Object.entries(table).flatMap(([name, entry]) => {
    const path = `${place}.${name}`
    const isCall = 'marks' in entry
    return isCall && !NOT_HERE.has(path) ? [{ path, marks: entry.marks.filter(mark => mark !== person) }] : []
  }),
)

/** Calls each member in turn; answers those that give neither an answer nor a sentence why not. */
const surprises = (given: (mark: unknown) => string) =>
  inPage<string[]>(`(async () => {
    const surprises = []
    const late = () => new Promise(late => setTimeout(late, 60000, 'no answer'))
    const said = error => /not a function|Cannot read|not iterable|No handler/.test(error.message) && error.message
    for (const [path, call] of [${members.map(({ path, marks }) => `['${path}', () => ${path}(${marks.map(given)})]`)}]) {
      const surprise = await Promise.race([(async () => void (await call()))().catch(said), late()])
      if (surprise) surprises.push(path + ': ' + surprise)
    }
    return surprises
  })()`)

test.each(['undefined', 'null', '5', "'/'.repeat(2 ** 18) + 'x'", "['a']", '{}', "'../../outside'"])(
  'every member takes %s for what it is, and changes no project by it',
  async junk => {
    expect(await surprises(() => junk)).toEqual([])
    expect(readdirSync(join(folder, 'docs'))).toEqual(['b.txt'])
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('a')
    expect(await inPage('velloranAPI.vaultWhoAmI()')).toContain('Ann')
  },
)

test('every member answers what a page would ask of a project', async () => {
  const plausible = new Map<unknown, unknown>([
    [project, folder],
    [text, 'a.txt'],
    [textOrEmpty, 'a.txt'],
    [texts, ['a.txt']],
  ])
  expect(await surprises(mark => JSON.stringify(plausible.get(mark)) ?? 'undefined')).toEqual([])
})

test('no other page in the window calls the application, and none learns where the person is', async () => {
  const place = `navigator.permissions.query({ name: 'geolocation' }).then(({ state }) => state)`
  expect(await inPage(place)).toBe('denied')
  await load('data:text/html,another')
  const refused = 'refused: that page may not call the app'
  expect(await inPage('velloranAPI.vaultWhoAmI().catch(({ message }) => message)')).toBe(refused)
})
