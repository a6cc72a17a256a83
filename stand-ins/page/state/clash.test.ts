/*
 * Hands partial clashes, cast to the full type, to the functions of clash.ts and compares the
 * choices that come back. What the page knows is set through the signals latest, older and
 * newerInPlace. These are shared by the whole run, so a value stays until a later test replaces
 * it. The last test goes on to the bridge, where a pretended vaultSettle records its arguments.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'
import type { Clash, Save } from '../bridge.ts'

const settled: unknown[] = []
// Static imports would run before this call, so the modules that need the pretended bridge and
// project are imported dynamically after it.
pretendBrowser({ vaultSettle: (...given: unknown[]) => void settled.push(given) }, { project: '/summer' })
const { choicesOf, keepBoth, mayKeepAll } = await import('./clash.ts')
const { newerInPlace, older } = await import('./changes.ts')
const { latest } = await import('./time-line.ts')

// 'hers' is the save of a listed version, so choicesOf falls back to kept.save, 'his'. 'both'
// belongs to no version, so it counts as the save that holds the clash.
test.each([
  ['hers', 'his'],
  ['both', 'both'],
])('while the newest save known is %s, the version of the others is that of %s', (known, save) => {
  latest.value = [{ signature: known } as Save]
  const kept = { by: 'ben', label: 'ben', save: 'his' }
  const versions = [{ by: 'anna', label: 'anna', save: 'hers', at: '.velloran/versions/a~anna.png' }]
  const [others] = choicesOf({ path: 'a.png', kept, versions } as Clash)
  expect(others!.of).toEqual({ path: 'a.png', save })
})

test('on an earlier save, the version of the others is as it was then', () => {
  latest.value = [{ signature: 'later', version: 3 } as Save, { signature: 'both', version: 2 } as Save]
  older.value = { on: 2 } as typeof older.value
  const kept = { label: 'ben', save: 'his' }
  const [others] = choicesOf({ path: 'a.png', kept, versions: [{ label: 'anna', save: 'hers', at: null }] } as never)
  // Reset before the expectation, so that a failure does not leave later tests on save 2.
  older.value = null
  expect(others!.of).toEqual({ path: 'a.png', save: 'both' })
})

test('what somebody typed into their version is read where they typed it', () => {
  const mine = '.velloran/versions/a~anna.txt'
  const versions = [{ label: 'anna', save: 'hers', at: mine }]
  const clash = { path: 'a.txt', kept: { label: 'ben', save: 'his' }, versions, here: mine } as unknown as Clash
  expect(choicesOf(clash)[1]!.of).toEqual({ path: mine })
  // Now the typed version lies on the path itself: it is read from a.txt, while `by` still names
  // the copy that a choice has to pass on.
  newerInPlace.value = new Set(['a.txt'])
  expect(choicesOf(clash)[1]).toMatchObject({ of: { path: 'a.txt' }, by: mine })
})

test('whoever writes their name in other letters is called by it', () => {
  latest.value = [
    { signature: 'hers', author: '李雷 <li@example.org>' },
    { signature: 'his', author: 'Åsa' },
  ] as Save[]
  // A label of "save-" and eight hex digits, like "me", names nobody, so the author is looked up
  // by the save.
  const kept = { label: 'save-6f91d66c', save: 'hers' }
  const clash = { path: 'a.png', kept, versions: [{ label: 'me', save: 'his', at: null }] } as unknown as Clash
  expect(choicesOf(clash).map(({ who }) => who)).toEqual(['李雷', 'Åsa'])
})

test('versions of one person have their times, or the names of those who chose them', () => {
  latest.value = ['09:30', '14:02'].map(
    time => ({ signature: time, date: `${new Date().toDateString()} ${time}` }) as Save,
  )
  const [kept, other] = [
    { label: 'ben-1e03 #4', save: '09:30' },
    { label: 'ben-1e03 #c0ffee', save: '14:02', at: null },
  ]
  const clash = { path: 'a.png', kept, versions: [other] } as unknown as Clash
  expect(choicesOf(clash)).toMatchObject([{ at: '09:30' }, { at: '14:02' }])
  // Matched by save, these names replace both labels. The two sides are then different people, so
  // neither gets a time.
  const settledTwice = { standing: { by: 'ana-d342', save: '09:30' }, others: [{ by: 'ben-1e03', save: '14:02' }] }
  expect(choicesOf({ ...clash, settledTwice } as Clash).map(({ who, at }) => at ?? who)).toEqual(['Ana', 'Ben'])
})

test('photographs of two cameras that count alike all stay, in one save', async () => {
  const versions = [{ at: '.velloran/versions/1' }]
  const all = ['1.jpg', '2.jpg'].map(path => ({ path, kept: {}, versions }) as unknown as Clash)
  const deleted = { path: '3.jpg', kept: { deleted: true }, versions } as unknown as Clash
  keepBoth(...[...all, deleted].filter(mayKeepAll))
  // Polled, because keepBoth returns nothing to wait for and the settling runs in a queue.
  await expect.poll(() => settled).toEqual([['/summer', ['1.jpg', '2.jpg'], 'both', { saveTyped: true }]])
})
