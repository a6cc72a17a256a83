/*
 * Drives the page loader with a fake browser page and fake timers, so that minutes of retrying
 * pass at once. The fake reports the start, failure and end of a load back to the loader's rules,
 * as a browser would, and notes when the real address was asked for. Each test ends the loader,
 * except where it has nothing more to wait for.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LoadError, type Page } from '../desktop/desktop.ts'
import { pageLoading } from './page-loading.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const REAL = 'http://page/'
const CONNECTING = 'data:connecting'
type Outcome = 'loads' | 'fails' | 'hangs'

/** A browser's page whose real address behaves as `outcome` says; it keeps when it was asked for. */
function opened(outcome: Outcome, connectingMs = 1) {
  // Times are kept relative to the opening, so the tests can compare them with plain numbers of
  // milliseconds.
  const asked: number[] = []
  const from = Date.now()
  let abort: (() => void) | undefined
  const browser = { outcome, stops: 0, asked }
  const page = {
    address: '',
    loading: false,
    stop() {
      browser.stops++
      abort?.()
    },
    // A new load aborts the one still under way, which then rejects with `ERR_ABORTED`; for a load
    // that has already settled, the abort has no effect.
    async load(address: string) {
      abort?.()
      if (address === REAL) asked.push(Date.now() - from)
      page.loading = true
      loading.rules.started(address)
      // With `hangs` no timer is set for the real address, so only an abort can settle the
      // promise.
      await new Promise<void>((done, fail) => {
        abort = () => fail(new LoadError(-3, 'ERR_ABORTED'))
        if (address === CONNECTING) setTimeout(done, connectingMs)
        else if (browser.outcome !== 'hangs') setTimeout(done, 1)
      }).finally(() => (page.loading = false))
      page.address = address
      // A failure is told to the rules and also thrown, and `ready` and `loaded` are then not
      // reached.
      if (address === REAL && browser.outcome === 'fails') {
        loading.rules.failed({ number: -102, text: 'ERR_CONNECTION_REFUSED', main: true })
        throw new LoadError(-102, 'ERR_CONNECTION_REFUSED')
      }
      loading.rules.ready()
      loading.rules.loaded(address)
    },
  }
  const painted = vi.fn()
  // The fake page uses `loading` inside `load`, so the loader must exist before the first load;
  // `showConnecting` sets that off.
  const loading = pageLoading({ page: () => page as unknown as Page, address: REAL, connecting: CONNECTING, painted })
  loading.showConnecting()
  return { browser, page, loading, painted }
}

test('a page that cannot be had is asked for ever more seldom, behind the connecting page', async () => {
  const { browser, page, loading } = opened('fails')
  await vi.advanceTimersByTimeAsync(18_500)
  // The gaps double from half a second, 0.5, 1, 2 and 4, and then stay at 5 seconds.
  expect(browser.asked.map(at => Math.round(at / 100) / 10)).toEqual([0, 0.5, 1.5, 3.5, 7.5, 12.5, 17.5])
  expect(page.address).toBe(CONNECTING)
  expect(loading.isUp()).toBe(false)
  browser.outcome = 'loads'
  // The next attempt is due at 22.5 s, within these five seconds; it is the eighth, and the
  // following minute must add none.
  await vi.advanceTimersByTimeAsync(5000)
  expect([page.address, loading.isUp()]).toEqual([REAL, true])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(browser.asked).toHaveLength(8)
  loading.end()
})

test('a load that never ends is begun anew after half a minute', async () => {
  const { browser, loading, painted } = opened('hangs')
  await vi.advanceTimersByTimeAsync(29_000)
  expect([browser.asked.length, browser.stops]).toEqual([1, 0])
  browser.outcome = 'loads'
  await vi.advanceTimersByTimeAsync(2000)
  // The hanging load was stopped once and asked for again; `painted` heard false for the
  // connecting page and then true for the real one.
  expect([browser.asked.length, browser.stops, loading.isUp()]).toEqual([2, 1, true])
  expect(painted.mock.calls).toEqual([[false], [true]])
  loading.end()
})

test('a load has half a minute of its own, however long the browser needed to begin', async () => {
  const { browser, loading } = opened('hangs', 24_000)
  // The real address is asked for only after the 24 s of the connecting page, so at 49 s its load
  // is about 25 s old. Counted from the opening, the limit would have passed.
  await vi.advanceTimersByTimeAsync(49_000)
  expect([browser.asked.length, browser.stops]).toEqual([1, 0])
  loading.end()
})

test('a load that began anew after a crash has half a minute of its own', async () => {
  const { browser, loading } = opened('hangs')
  await vi.advanceTimersByTimeAsync(24_000)
  // Losing the page at 24 s starts the count afresh, so 25 s later the half minute is not over.
  loading.lost()
  await vi.advanceTimersByTimeAsync(25_000)
  expect(browser.stops).toBe(0)
  loading.end()
})

test('a page that was lost is asked for again where nobody else brings it back', async () => {
  const { browser, loading } = opened('loads')
  await vi.advanceTimersByTimeAsync(100)
  // Nothing else loads the page here, so the second request has to come from the loader itself.
  loading.lost()
  expect(loading.isUp()).toBe(false)
  await vi.advanceTimersByTimeAsync(5000)
  expect([browser.asked.length, loading.isUp()]).toEqual([2, true])
  loading.end()
})
