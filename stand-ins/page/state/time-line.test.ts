/*
 * Holds back the engine's answers and releases them in a chosen order, to see which may still move
 * the person along the line. The last parts check merged saves and a moment before the first save.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'
import type { Save } from '../bridge.ts'

test('whoever went on along the line stays there, however late an earlier answer comes', async () => {
  const save = (version: number) => ({ version, signature: `s${version}`, author: '', parents: [] }) as unknown as Save
  const waiting: (() => void)[] = []
  const late = <T>(answer: T) => new Promise<T>(resolve => waiting.push(() => resolve(answer)))
  const calls = {
    vaultHistoryAtTime: (_: string, time: number) => late(time > 0 ? save(time) : null),
    vaultHistoryPage: (_: string, from: number | null) => late({ rows: [save(from ?? 9)] }),
  }
  pretendBrowser(calls, { screen: 'changes', project: '/marsh' })
  const line = await import('./time-line.ts')
  const answer = async (which: number) => {
    waiting.splice(which, 1)[0]?.()
    await new Promise(later => setTimeout(later))
    return line.at.value?.version
  }

  void line.toMoment(3)
  void line.toMoment(4)
  void line.toMoment(5)
  // The three ways are numbered 1 to 3. The answer for 4 comes last, and its number 2 is below the
  // 3 already reached, so it is dropped.
  expect(await answer(0)).toBe(3)
  expect(await answer(1)).toBe(5)
  expect(await answer(0)).toBe(5)
  void line.toFirst()
  line.toNow()
  expect(await answer(0)).toBe(undefined)
  line.step('earlier')
  line.step('earlier')
  // Nothing waits yet, as steps start in a microtask; this only lets the first one ask for the
  // newest save.
  await answer(-1)
  line.forgetTime()
  expect(await answer(0)).toBe(undefined)
  // Save 41 of another line came with save 3 of this one.
  line.latest.value = [save(4), save(3), { ...save(41), side: true }, { ...save(40), side: true }, save(2)]
  expect([4, 41, 40, 2].map(version => line.broughtBy(save(version))?.version)).toEqual([undefined, 3, 3, undefined])
  // The line begins at midnight, before the first save.
  void line.toMoment(0)
  // Time 0 is answered with null, so a second question, for save 1, follows and needs its own
  // release.
  await answer(0)
  expect(await answer(0)).toBe(1)
})
