/*
 * Runs the application inside this process on a test desktop against a test cloud, and calls its
 * members from the page as a script there would. The list of calls comes from the channel tables,
 * so a call added there is tried with plausible and with junk arguments at once. One project, one
 * team and one window serve all tests, as do `asked` and the cloud's record of requests. The order
 * of the tests matters: the first expects that nothing was asked yet, and the last leads the
 * window away from the application's page.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { project, text, textOrEmpty, texts } from '../src/channels/marks.ts'
import { frameChannels, groupedChannels, pageChannels } from '../src/channels/page-channels.ts'
import { person, type Table } from '../src/channels/table.ts'
import type { Box } from '../src/desktop/desktop.ts'
import { start } from '../src/main/start.ts'
import { member, startCloud } from './support/cloud.ts'
import { cloudClient } from './support/cloud-client.ts'
import { folderWith, writeAt } from './support/folder-with.ts'
import { hostedProject } from './support/hosted-project.ts'
import { become, HOUSE } from './support/person.ts'
import { testDesktop } from './support/test-desktop.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const alone = { VELLORAN_MIN_FREE_BYTES: '0', VELLORAN_SERVICE_AUTOSTART: '0', VELLORAN_LOCAL_UI: '1' }
become({ ...ann, env: { ...ann.env, ...alone } })

let folder = ''
let team = ''
/** What the person was asked. */
const asked: string[] = []
/**
 * Does nothing until the desktop is open, so that afterAll has something to call when beforeAll
 * fails before that.
 */
let close = async () => {}
let load: (address: string) => Promise<void>
/** Runs code in the page of the whole application, whose person closes every box. */
let inPage: <Value>(code: string) => Promise<Value>

beforeAll(async () => {
  const ben = cloud.account('Ben')
  team = cloud.team('Builders', 'ann@example.com:owner', `${ben.email}:editor`)
  const action = 'on: { manual: {} }\nruns-on: team\nsteps: [{ run: make }]\n'
  const files = { 'a.txt': 'a', 'docs/b.txt': 'b', 'run.sh': 'ls', 'own.txt': 'mine', '.quarnignore': 'own.txt\n' }
  const hosted = await hostedProject(cloud, ann, 'plans', { ...files, '.velloran/actions/build.yml': action }, { team })
  folder = hosted.folder
  const { ask, token } = cloudClient(cloud)
  const his = await token(ben, { repository: hosted.id })
  // Ben's run gives the project a run that somebody other than Ann began.
  await ask(his, 'POST', `/v1/repositories/${hosted.id}/runs/build/default/start`, { inputs: {} })
  const login = { token: ann.env.VELLORAN_TOKEN, email: 'ann@example.com', name: 'Ann', userId: 'a' }
  writeFileSync(join(ann.userData, 'cli-token.json'), JSON.stringify(login))
  // Her cloud runs on this computer.
  const addresses = Object.entries(cloud.env).map(([name, value]) => `export ${name}=${value}\n`)
  writeAt(join(ann.userData, 'local-cloud/addresses'), addresses.join(''))
  const resourcesFolder = join(ann.home, 'resources')
  mkdirSync(join(resourcesFolder, 'ui', 'app'), { recursive: true })
  for (const file of ['index.html', 'app/index.html']) {
    writeFileSync(join(resourcesFolder, 'ui', file), '<title>page</title>')
  }
  const open = await testDesktop({ page: 'src/bridge/page.ts', connector: 'src/bridge/connector.ts' })
  close = open.close
  const nothing = async () => {}
  // The desktop's own members are spread first, so those below replace them. No box waits for a
  // person, no file is ever chosen, and nothing opens outside the window.
  const desktop = {
    ...open.desktop,
    async ask({ text, cancel }: Box) {
      asked.push(text)
      return cancel
    },
    choose: async () => [],
    shell: { ...open.desktop.shell, openAddress: nothing, openPath: nothing, showInFolder() {} },
  }
  await start({ desktop, install: { isPackaged: false, version: '0.1.0', applicationFolder: HOUSE, resourcesFolder } })
  inPage = async code => (await open.desktop.windows()[0]!.page.run('eval', code)) as never
  load = address => open.desktop.windows()[0]!.page.load(address)
  // A window can be there before its page has loaded. The title is the one written into both index
  // files above.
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

/**
 * One row for each call, with its full path in the page, such as velloranAPI.vaultWhoAmI. Entries
 * without `marks` are no calls and drop out. The `person` mark is taken out because the page
 * passes no argument for it, so what remains lines up with the arguments.
 */
const members = PLACES.flatMap(([place, table]) =>
  Object.entries(table).flatMap(([name, entry]) => {
    const path = `${place}.${name}`
    const isCall = 'marks' in entry
    const { kind } = entry
    return isCall && !NOT_HERE.has(path) ? [{ path, kind, marks: entry.marks.filter(mark => mark !== person) }] : []
  }),
)

/** What a page would give. */
function plausible(mark: unknown): string {
  // Marks are looked up by identity, so these must be the very objects that the tables use.
  const given = new Map<unknown, unknown>([
    [project, folder],
    [text, 'a.txt'],
    [textOrEmpty, 'a.txt'],
    [texts, ['a.txt']],
  ])
  // The answer is source code for the page: `text` becomes "a.txt" with its quotes. For a mark
  // without an entry JSON.stringify gives undefined, which turns into the word `undefined`, a
  // missing argument.
  return JSON.stringify(given.get(mark)) ?? 'undefined'
}

/** What the application had the cloud change of people's accounts, teams and projects. */
async function changedInCloud(): Promise<string[]> {
  // Whatever is not a GET counts as a change, but only below these paths: a POST to
  // /v1/teams/7/members is listed, one to another place under /v1 is not.
  const changes = (await cloud.requests()).filter(({ method }) => method !== 'GET').map(({ path }) => path)
  return changes.filter(path => /^\/(api|v1\/(repositories|teams))\//.test(path))
}

test('a member that only looks changes nothing in the project or the cloud, and asks nothing', async () => {
  // Setting up has itself posted to /v1/repositories/, which changedInCloud would count.
  await cloud.clear()
  // Compares names, not contents. Whatever starts with .quarn at the top of the project is left
  // out, .quarnignore included.
  const files = () => readdirSync(folder, { recursive: true }).filter(path => !String(path).startsWith('.quarn'))
  const before = files()
  const looks = members.filter(({ kind }) => kind === 'looks')
  expect(await surprises(plausible, looks)).toEqual([])
  expect([files(), await changedInCloud(), asked]).toEqual([before, [], []])
})

/**
 * Maps each page member to its own name if its kind is 'asks' and to never otherwise; indexing
 * with all names then leaves a union of the asking ones. This needs the kinds in the table to be
 * literal types, not plain strings.
 */
type Asking = {
  [K in keyof typeof pageChannels]: (typeof pageChannels)[K]['kind'] extends 'asks' ? K : never
}[keyof typeof pageChannels]

/** A call of each member that asks, by which a script in the page would do harm. One that has none here does not compile. */
const harm = (project: string, outside: string): Record<Asking, unknown[]> => ({
  advancedShortcutsSet: [[{ id: 'x', command: 'calc' }]],
  movePath: [join(project, 'a.txt'), join(outside, 'a.txt')],
  openFile: [join(project, 'run.sh')],
  saveImageToFolder: ['data:image/png;base64,AAAA', outside, 'a.png'],
  shareAuthBrowser: [{}],
  shareAuthChangeEmail: ['eve@example.com'],
  shareAuthCodeVerify: ['eve@example.com', '123456'],
  shareAuthForget: ['ann@example.com'],
  shareAuthJoin: [`4000-k_${'a'.repeat(64)}`],
  shareAuthLeave: [],
  shareAuthLoginPassword: ['eve@example.com', 'hunter22'],
  shareAuthSwitch: ['eve@example.com'],
  trashPath: [join(outside, 'taxes.txt')],
  vaultAccountApi: [`/api/teams/${team}/members`, { method: 'POST', body: { email: 'eve@example.com' } }],
  vaultActionApprove: [project, 'build', {}],
  vaultActionSecretSet: [{ project }, 'KEY', 'x'],
  vaultActionSecretUnset: [{ project }, 'KEY'],
  vaultActionStart: [project, 'build', {}],
  vaultAddFolder: [outside],
  vaultAddLink: [project, 'docs', 'e'.repeat(32)],
  vaultAddToProject: [project, join(outside, 'taxes.txt')],
  vaultCreateProject: ['New', outside],
  vaultDropPartialDownload: ['all'],
  vaultGetFiles: [project, { only: ['run.sh'], to: join(project, '.git/hooks') }],
  vaultInviteHere: [project, 'eve@example.com'],
  vaultObliterate: [project, ['a.txt']],
  vaultProjectFromPaths: [outside, [join(project, 'a.txt')], ''],
  vaultProtect: [project, 'off'],
  vaultPublishHosted: [project, { publicLink: true }],
  vaultRelocateProject: [project, outside],
  vaultRepublishFresh: [project, { team }],
  vaultRunnerSwitch: [project, true, {}],
  vaultSetHome: [project, { team }],
  vaultSetIgnoreRules: [project, []],
  vaultSetVisibility: [project, 'public'],
  vaultTeamRunnerSwitch: [team, true, {}],
  vaultTeamThreadRemove: [team, {}, 'an entry'],
  vaultThreadRemove: [project, { project: true }, 'an entry'],
  writeFile: [join(outside, 'taxes.txt'), 'nothing'],
})

test('each member that can do harm asks first, and does none once the person cancels', async () => {
  const outside = folderWith('outside', { 'taxes.txt': '100' })
  await cloud.clear()
  for (const [name, given] of Object.entries(harm(folder, outside))) {
    // Emptied in place, since the desktop's `ask` pushes into this same array.
    asked.length = 0
    // A member may refuse by throwing or by answering. The catch turns the first into an answer
    // with ok: false, so one check does for both.
    const call = `velloranAPI.${name}(...${JSON.stringify(given)}).catch(error => ({ ok: false, error: error.message }))`
    expect.soft(await inPage(call), name).not.toMatchObject({ ok: true })
    // No box would mean that it acted unasked, and two that it went on after the first was
    // cancelled. The soft checks let the loop go on, so one run names every member that fails.
    expect.soft(asked, name).toHaveLength(1)
  }
  // Looked at once after all calls, so harm by any of them shows here, though not by which.
  expect(readFileSync(join(outside, 'taxes.txt'), 'utf8')).toBe('100')
  expect([readdirSync(outside), readFileSync(join(folder, 'a.txt'), 'utf8')]).toEqual([['taxes.txt'], 'a'])
  expect(await changedInCloud()).toEqual([])
})

/** Calls each member in turn; answers those that give neither an answer nor a sentence why not. */
const surprises = (given: (mark: unknown) => string, called = members) =>
  inPage<string[]>(`(async () => {
    const surprises = []
    const late = () => new Promise(late => setTimeout(late, 60000, 'no answer'))
    const said = error => /not a function|Cannot read|not iterable|No handler/.test(error.message) && error.message
    for (const [path, call] of [${called.map(({ path, marks }) => `['${path}', () => ${path}(${marks.map(given)})]`)}]) {
      const surprise = await Promise.race([(async () => void (await call()))().catch(said), late()])
      if (surprise) surprises.push(path + ': ' + surprise)
    }
    return surprises
  })()`)

// Each entry is source code that stands in for every argument; the fourth makes a string of
// 262,144 slashes and an x. A refusal in a plain sentence is fine: `surprises` reports only
// messages such as "Cannot read", which tell of a value used unchecked, and calls without an
// answer after 60 seconds.
test.each(['undefined', 'null', '5', "'/'.repeat(2 ** 18) + 'x'", "['a']", '{}', "'../../outside'"])(
  'every member takes %s for what it is, and changes no project by it',
  async junk => {
    expect(await surprises(() => junk)).toEqual([])
    expect(readdirSync(join(folder, 'docs'))).toEqual(['b.txt'])
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('a')
    // The application still answers after all the junk, and Ann is still signed in.
    expect(await inPage('velloranAPI.vaultWhoAmI()')).toContain('Ann')
  },
)

// Here members of every kind get arguments that can work, so the project may change. That is why
// it comes after the tests that compare files.
test('every member answers what a page would ask of a project', async () => {
  expect(await surprises(plausible)).toEqual([])
})

test('no other page in the window calls the application, and none learns where the person is', async () => {
  const place = `navigator.permissions.query({ name: 'geolocation' }).then(({ state }) => state)`
  expect(await inPage(place)).toBe('denied')
  // The members can still be called from the foreign page; it is the call that gets refused.
  // Nothing loads the application's page again, so a test added after this one would fail.
  await load('data:text/html,another')
  const refused = 'refused: that page may not call the app'
  expect(await inPage('velloranAPI.vaultWhoAmI().catch(({ message }) => message)')).toBe(refused)
})
