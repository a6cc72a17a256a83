import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'
import type { Talk } from './talk.ts'

test('a screen reader tells who said something while the window was open, once', async () => {
  pretendBrowser()
  const [{ talks }, { aloud }] = await Promise.all([import('./talk.ts'), import('../read-aloud.ts')])
  const said = (at: number) => ({ author: { kind: 'person', name: 'Åsa <asa@example.org>' }, at })
  const talk = (...times: number[]) => {
    const thread = { tk: '1', level: 'file', key: 'repo:plans/図面.txt' }
    return { thread, entries: times.map(said) } as unknown as Talk
  }
  const [before, now] = [Date.now() - 1000, Date.now() + 1000]
  talks.value = [talk(before)]
  expect(aloud.value).toEqual([])
  talks.value = [talk(before, now)]
  talks.value = [talk(before, now)]
  expect(aloud.value).toEqual(['Åsa said something about 図面.txt.'])
})
