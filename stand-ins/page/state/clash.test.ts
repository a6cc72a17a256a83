import { expect, test, vi } from 'vitest'
import type { Clash, Save } from '../bridge.ts'

vi.stubGlobal('location', { hash: '' })
vi.stubGlobal('history', { replaceState() {} })
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
const { choicesOf } = await import('./clash.ts')
const { latest } = await import('./time-line.ts')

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
