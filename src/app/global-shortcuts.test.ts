import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { ColorsPreview } from '../channels/capture.ts'
import { shortcutsChannels } from '../channels/shortcuts.ts'
import { shortcutsHandlers } from '../handlers/shortcuts.ts'
import { ensureDataDirs, resetForTests as forgetPaths } from '../install/base-data-folder.ts'
import { setDesktopPlatform } from '../install/desktop-platform.ts'
import { identity } from '../install/install-identity.ts'
import { launcherShortcuts, shortcutCaptured, shortcutPressedAt, shortcutStatusChanged } from './global-shortcuts.ts'
import { changeSettings, resetForTests } from './settings.ts'
import { ensureSummonShortcut } from './summon-shortcut.ts'

const OPEN = 'CommandOrControl+Shift+Space'
const [PICK, SHOT, SNIP] = ['E', 'A', 'S'].map(key => `CommandOrControl+Shift+${key}`) as [string, string, string]

/** Nothing is to be asked. */

beforeEach(() => {
  vi.useFakeTimers()
  // The variable is set before the remembered paths are dropped, so that the data folders made
  // next lie in a temporary folder.
  vi.stubEnv('XDG_DATA_HOME', tempFolder('keys'))
  forgetPaths()
  ensureDataDirs()
  resetForTests()
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
// These events outlive a test, so a listener left on them would also hear the next one.
afterEach(() => {
  vi.useRealTimers()
  shortcutStatusChanged.clear()
  shortcutCaptured.clear()
})

/** The system's keys; some may be held by other programs. */
function launcher(take: (blurred: (blur: string) => void) => Promise<ColorsPreview | null> = async () => null) {
  // Keys put in here are refused by `claim`, as if another program held them.
  const others = new Set<string>()
  const ours = new Map<string, () => void>()
  const said: unknown[] = []
  const folder = tempFolder('agent')
  const shortcuts = launcherShortcuts({
    keys: {
      // `set` returns the map, so the result is true whenever the keys were free; keys in `others`
      // are not stored at all.
      claim: (keys, act) => !others.has(keys) && Boolean(ours.set(keys, act)),
      holds: keys => ours.has(keys),
      dropAll: () => ours.clear(),
    },
    folder,
    // `push` returns the new length, at least 1, so this also reports that the window came to the
    // front.
    toFront: () => Boolean(said.push('front')),
    openCaptures: () => void said.push('captures'),
    captureFullScreen: take,
    captureScreenRegion: take,
  })
  // Pressing keys that were not claimed throws, so a test cannot pass by pressing nothing.
  return { shortcuts, others, ours, said, folder, press: (keys: string) => ours.get(keys)!() }
}

test('keys that another program holds are asked for again, ever later, and the page hears each time', () => {
  const { shortcuts, others, ours } = launcher()
  const told: unknown[] = []
  shortcutStatusChanged.on(held => void told.push(held.screenshot))
  others.add(SHOT)
  shortcuts.register()
  // One try on registering, then one after 1000 ms and another 2000 ms later: three reports, all
  // false. The other keys are claimed meanwhile.
  vi.advanceTimersByTime(1000 + 2000)
  expect([told, [...ours.keys()]]).toEqual([
    [false, false, false],
    [OPEN, PICK, SNIP],
  ])
  others.clear()
  // The wait has doubled again to 4000 ms. The keys are free by now, so the fourth report is true.
  vi.advanceTimersByTime(4000)
  expect([told.at(-1), shortcuts.status()]).toEqual([true, { open: true, colors: true, screenshot: true, snip: true }])
  others.add(SHOT)
  shortcuts.renew()
  vi.advanceTimersByTime(3_600_000)
  // Four reports came before `renew`. The whole hour after it adds just six, so the asking comes
  // to an end and does not go on for as long as the keys are held.
  expect(told).toHaveLength(4 + 6)
})

// Key names of the page are turned into those of the system, such as PrtScn into PrintScreen. A
// value that is no list of keys falls back to the default, whereas null means no keys.
test.each([
  [['Shift', 'A'], SHOT],
  [['Alt', 'PrtScn'], 'Alt+PrintScreen'],
  [['F13'], 'F13'],
  [['Ctrl', 'ArrowUp'], 'CommandOrControl+Up'],
  ['broken', SHOT],
  // Where somebody wants none, that of the snip follows.
  [null, SNIP],
])('the chosen keys %j for a screenshot are %s', (screenshot, keys) => {
  changeSettings({ captureShortcuts: { screenshot } })
  const { shortcuts, ours } = launcher()
  shortcuts.register()
  // Keys are claimed in the order open, colors, screenshot, snip, so index 2 is the screenshot, or
  // the snip once the screenshot has none.
  expect([...ours.keys()][2]).toBe(keys)
})

test('a screenshot shows itself blurred at first, a snip that was broken off not at all', async () => {
  // The capture reports its blurred picture through the callback before it returns the full one.
  const shot = launcher(async blurred => {
    blurred('b')
    return { full: 'f', blur: 'b' }
  })
  const captured: unknown[] = []
  shortcutCaptured.on(preview => void captured.push(preview))
  shot.shortcuts.register()
  shot.press(SHOT)
  // So the page may capture for whoever has not touched it.
  expect(shortcutPressedAt()).toBe(Date.now())
  await vi.runAllTimersAsync()
  expect(shot.said).toEqual(['front', 'captures'])
  // Two previews arrive, the first without the full picture, yet the window was brought forward
  // once.
  expect(captured).toEqual([
    { full: null, blur: 'b', verb: 'snap' },
    { full: 'f', blur: 'b', verb: 'snap' },
  ])
  // The default capture gives null, as when a snip is broken off, and then the window must stay
  // where it is.
  const broken = launcher()
  broken.shortcuts.register()
  broken.press(SNIP)
  await vi.runAllTimersAsync()
  expect(broken.said).toEqual([])
})

test('the page keeps the list of the hotkeys agent, and hears what that holds', async () => {
  const { shortcuts, folder } = launcher()
  const { has, heard } = askingPage()
  const page = has(shortcutsChannels, shortcutsHandlers(folder, shortcuts))
  expect(await page.advancedShortcutsGet()).toEqual({ shortcuts: [], status: {} })
  // The entry without an id is dropped, while the unknown field `more` is kept.
  await page.advancedShortcutsSet([{ id: 'x', more: 1 }, { label: 'no id' }])
  // Written in the agent's place. `held` is neither true nor false, so adv:y does not reach the
  // page.
  writeFileSync(join(folder, 'advanced-shortcuts-status.json'), '{"adv:x":true,"adv:y":"held"}')
  vi.advanceTimersByTime(2600)
  expect(heard('shortcuts:status')).toEqual([{ 'adv:x': true }])
  expect(await page.advancedShortcutsGet()).toEqual({ shortcuts: [{ id: 'x', more: 1 }], status: { 'adv:x': true } })
  // `x` is in the list but has no command, and `none` is not in the list; both give false.
  expect([await page.advancedShortcutRun('x'), await page.advancedShortcutRun('none')]).toEqual([false, false])
})

test('a command runs by keys only once the person has seen it', async () => {
  const { shortcuts, folder } = launcher()
  const { has, says } = askingPage()
  const page = has(shortcutsChannels, shortcutsHandlers(folder, shortcuts))
  const seen: string[] = []
  // Notes the first line of what is asked and answers by the new length: yes to the first
  // question, no to the second, yes to the third.
  says.yes = ({ detail }) => seen.push(detail.split('\n')[0]!) % 2 === 1
  const build = { id: 'b', command: 'make', cwd: 'C:\\a' }
  await page.advancedShortcutsSet([build])
  // A new label leaves the command and its folder alone, so nothing is asked.
  await page.advancedShortcutsSet([{ ...build, label: 'Build' }])
  // Another working folder counts as a new command. This is the second question, so the answer is
  // no and the call fails.
  await expect(page.advancedShortcutsSet([{ ...build, cwd: 'C:\\b' }])).rejects.toThrow('did not allow')
  // The refused change was not stored, so the earlier build still counts as seen and only `calc`
  // is asked about.
  await page.advancedShortcutsSet([build, { id: 'c', command: 'calc' }])
  expect([seen, (await page.advancedShortcutsGet()).shortcuts.length]).toEqual([['make', 'make', 'calc'], 2])
})

test('the agent gets the keys that open Velloran once, and where there is an agent they are no longer ours then', async () => {
  const { shortcuts, folder, ours } = launcher()
  let changes = 0
  const facts = {
    program: 'C:\\a b\\x.exe',
    programWords: ['C:\\app'],
    applicationFolder: 'C:\\app',
    needsBrowser: false,
  }
  const seed = () => ensureSummonShortcut(folder, facts, () => void changes++, 'win32')
  seed()
  const page = askingPage().has(shortcutsChannels, shortcutsHandlers(folder, shortcuts))
  expect((await page.advancedShortcutsGet()).shortcuts).toMatchObject([{ command: '"C:\\a b\\x.exe" "C:\\app"' }])
  // The person empties the list, and seeding again must not bring the entry back: `changes` stays
  // at 1.
  await page.advancedShortcutsSet([])
  seed()
  expect([changes, (await page.advancedShortcutsGet()).shortcuts]).toEqual([1, []])
  shortcuts.register()
  // No agent program is there yet, so the app claims the opening keys itself.
  expect([...ours.keys()]).toEqual([OPEN, PICK, SHOT, SNIP])
  const resourcesPath = tempFolder('resources')
  mkdirSync(join(resourcesPath, 'velloran'))
  // An empty file will do, as the agent only has to be present under the resources of a packaged
  // app.
  writeFileSync(join(resourcesPath, 'velloran', identity().hotkeysExe), '')
  setDesktopPlatform({ userDataDir: () => '', trash: async () => {}, isPackaged: true, resourcesPath })
  shortcuts.renew()
  // Put back before the check, so that a failing one does not leave the platform set.
  setDesktopPlatform(undefined)
  expect([...ours.keys()]).toEqual([PICK, SHOT, SNIP])
})
