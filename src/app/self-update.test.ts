import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { folderWith } from '../../test/support/folder-with.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Desktop, UpdaterEvents } from '../desktop/desktop.ts'
import { updaterHandlers } from '../handlers/updater.ts'
import { resetForTests as forgetFloor, refusedByFloor } from '../vault/cloud/update-required.ts'
import { keepBootLook, readBootLook } from './boot-look.ts'
import { resetAfterVersionChange, resetForTests, updatedFrom } from './reset-after-update.ts'
import { selfUpdate, type UpdaterEvent, updaterEvent } from './self-update.ts'

const said: string[] = []
let data: string
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubEnv('XDG_DATA_HOME', tempFolder('update'))
  data = join(process.env.XDG_DATA_HOME!, 'velloran')
  mkdirSync(data)
  said.length = 0
  for (const level of ['log', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(line => void said.push(line))
})
afterEach(() => {
  vi.useRealTimers()
  updaterEvent.clear()
  resetForTests()
  forgetFloor()
})

/** An application whose platform can replace it. `feed` is what a check finds. */
function application({ packaged = true, feed = async () => ({ version: '2.0.0' }) } = {}) {
  let events!: UpdaterEvents
  let resume = () => {}
  const is = { loading: false, hidden: true, quitting: false }
  const done: string[] = []
  const told: UpdaterEvent[] = []
  const facts = { version: '1.0.0', packaged } as Desktop['facts']
  const updater = {
    join: (joined: UpdaterEvents) => void (events = joined),
    check: () => {
      done.push('check')
      return feed()
    },
    quitAndInstall: () => void done.push('install'),
  }
  const updates = selfUpdate({
    desktop: { updater, facts, on: (_event: string, act: never) => void (resume = act) },
    pageIsLoading: () => is.loading,
    isHidden: () => is.hidden,
    isQuitting: () => is.quitting,
    startQuitting: () => void (is.quitting = true),
  })
  updaterEvent.on(event => void told.push(event))
  return { updates, page: updaterHandlers(facts, updates), events, is, done, told, resume: () => resume() }
}

test('failed checks are tried again, each time after a longer wait, until one succeeds', async () => {
  let fails = true
  const feed = async () => {
    if (fails) throw new Error('no feed')
    return { version: '1.0.0' }
  }
  const { updates, done, resume } = application({ feed })
  updates.schedule()
  const after = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return done.splice(0).length
  }
  expect([await after(0.5), await after(3), await after(6), await after(11)]).toEqual([1, 1, 1, 0])
  expect(said.at(-1)).toBe('[updater] retry check failed: no feed, retrying in 12 min')
  resume()
  fails = false
  expect([await after(1), await after(0.5), await after(30)]).toEqual([0, 1, 0])
})

test('a release is offered once the page can hear of it, and installed once, when the person says so', () => {
  const { events, page, updates, is, done, told } = application()
  expect(page.applyNow()).toEqual({ ok: false, error: 'no newer version is ready to install' })
  expect(is.quitting).toBe(false)
  is.loading = true
  events.downloaded({ version: '2.0.0' })
  expect(told).toEqual([])
  updates.pageLoaded()
  vi.advanceTimersByTime(1500)
  expect(told).toMatchObject([{ kind: 'downloaded', payload: { version: '2.0.0', triedBefore: false } }])
  expect([page.applyNow(), page.applyNow(), done]).toEqual([{ ok: true }, { ok: true, already: true }, ['install']])
  expect(readFileSync(join(data, '.update-was-hidden'), 'utf8')).toBe('1')

  const next = application()
  next.events.downloaded({ version: '2.0.0' })
  expect(next.told).toMatchObject([{ payload: { triedBefore: true } }])
})

test('the page asks for a check, which a checkout does not make', async () => {
  expect(await application().page.checkNow()).toEqual({ ok: true, version: '2.0.0' })
  const broken = application({ feed: () => Promise.reject(new Error('no feed')) })
  expect(await broken.page.checkNow()).toEqual({ ok: false, error: 'no feed' })
  const checkout = application({ packaged: false })
  expect([await checkout.page.checkNow(), checkout.done]).toEqual([{ ok: true, dev: true }, []])
  expect(existsSync(join(data, 'update-tried.json'))).toBe(false)
})

test('a version that the cloud takes no more is told, and looks for a newer one at once', async () => {
  const { told, done } = application()
  await refusedByFloor(new Response('{"minimum":"1.5.0"}', { status: 426 }))
  expect([told[0]?.kind, done]).toEqual(['required', ['check']])
})

test('a change of version has pages begin anew, and tells from which version', () => {
  const home = folderWith('data', {
    'velloran/Local Storage/x': '',
    'velloran/Preferences': '',
    'velloran/vault/a': '',
  })
  const config = folderWith('data', { 'velloran/settings.json': '{}' })
  vi.stubEnv('XDG_DATA_HOME', home)
  keepBootLook({ theme: 'dark', bg: '#000', ink: '#fff' })
  expect([resetAfterVersionChange('1.0.0', config), updatedFrom()]).toEqual([true, null])
  expect(readdirSync(join(home, 'velloran')).sort()).toEqual(['.installed-version', 'vault'])
  expect([readBootLook(), existsSync(join(config, 'velloran/settings.json'))]).toEqual([null, false])
  expect(resetAfterVersionChange('1.0.0', config)).toBe(false)
  expect([resetAfterVersionChange('1.1.0', config), updatedFrom()]).toEqual([true, '1.0.0'])
})

test('a reset that fails half way is tried again at the next start', () => {
  const home = folderWith('data', { 'velloran/Preferences/held': '' })
  vi.stubEnv('XDG_DATA_HOME', home)
  expect([resetAfterVersionChange('1.0.0', home), resetAfterVersionChange('1.0.0', home)]).toEqual([true, true])
})
