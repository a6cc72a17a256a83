import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { changeProjectPins, onPinsChanged, PINS_PER_PROJECT, type PinChange, projectPins } from './save-pins.ts'

become(newPerson('Ann'))
const pins = (root: string) => projectPins(root).pins.map(({ sig, by, n }) => [sig, by, n])
const byAgent = { by: 'agent', who: 'amber-otter' } as const

test('a person and an agent pin saves, each their own', async () => {
  const heard = new Promise<void>(resolve => onPinsChanged(resolve))
  const toggle: PinChange = { op: 'toggle', sig: ' ABC ', by: 'person', who: '' }
  expect(changeProjectPins('/plans', toggle)).toMatchObject({ ok: true, pins: [{ sig: 'abc', who: 'you' }] })
  changeProjectPins('/plans', { op: 'add', pins: [{ sig: 'abc', note: ' good ' }, { sig: 'd' }], ...byAgent })
  changeProjectPins('/plans', { op: 'add', pins: [{ sig: 'e' }], ...byAgent })
  expect(pins('/plans')).toEqual([
    ['abc', 'person', undefined],
    ['abc', 'agent', 1],
    ['d', 'agent', 2],
    ['e', 'agent', 3],
  ])
  changeProjectPins('/plans', { op: 'add', pins: [{ sig: 'f' }], replace: true, ...byAgent })
  changeProjectPins('/plans', toggle)
  expect(pins('/plans')).toEqual([['f', 'agent', 1]])
  expect(changeProjectPins('/plans', { op: 'add', pins: [{ sig: 'a/b' }], ...byAgent })).toMatchObject({ ok: false })
  const many = Array.from({ length: PINS_PER_PROJECT }, (_, index) => ({ sig: `s${index}` }))
  changeProjectPins('/plans', { op: 'add', pins: many, by: 'person', who: '' })
  expect(pins('/plans')[0]).toEqual(['s0', 'person', undefined])
  changeProjectPins('/plans', { op: 'remove' })
  expect(projectPins('/plans').pins).toEqual([])
  await heard
})

test('an agent takes off its own pins alone', () => {
  for (const who of ['amber', 'blue'])
    changeProjectPins('/other', { op: 'add', pins: [{ sig: who }], by: 'agent', who })
  changeProjectPins('/other', { op: 'remove', by: 'agent', who: 'amber' })
  expect(projectPins('/other').pins.map(({ who }) => who)).toEqual(['blue'])
})
