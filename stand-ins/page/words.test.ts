import { expect, test } from 'vitest'
import { formerly } from './paths.ts'
import { minute } from './state/minute.ts'
import { called, clock, has, makerOf } from './words.ts'

test.each([
  ['a/Dawn.jpg', 'a/x.jpg', 'was x.jpg'],
  ['b/x.jpg', 'a/x.jpg', 'was in a'],
  ['b/x.jpg', 'x.jpg', 'was in the project’s own folder'],
  ['x.jpg', 'x.jpg', undefined],
])('%s, once %s: %s', (path, from, told) => {
  expect(formerly(path, from)).toBe(told)
})

test.each([
  ['ben-1e03', ['ana-d342', 'ben-1e03'], 'Ben'],
  ['ben-1e03', ['ben-d342', 'ben-1e03'], 'Ben-1e03'],
  ['zoeode', ['anaruiz', 'zoeode'], 'Zoë Ode'],
])('%s among %j is called %s', (label, all, name) => {
  expect(called(label, all, ['Ana Ruiz', 'Zoë Ode'])).toBe(name)
})

test.each([
  [{ author: 'Ana Ruiz <ana@example.org>' }, 'Ana Ruiz'],
  [{ author: 'Ana', by: 'agent', agentName: 'maple-viper-83a' } as const, "Ana's AI agent maple-viper"],
  [{ author: 'Ana', by: 'agent', agent: 'action:sort' } as const, "Ana's action sort"],
])('a save that tells %j is by %s', (made, name) => {
  expect(makerOf(made)).toBe(name)
})

test('a filter finds a name however either writes its letters', () => {
  expect([
    has('Re\u0301sume\u0301.pdf', ' r\u00e9sum'),
    has('R\u00c9SUM\u00c9.pdf', 're\u0301'),
    has('Re\u0301sume\u0301.pdf', 'resume'),
    has('resume.pdf', 'r\u00e9'),
  ]).toEqual([true, true, true, false])
})

test('whoever travels is soon told times as the clocks there show them', () => {
  const before = process.env.TZ
  const told = ['UTC', 'Asia/Tokyo'].map(zone => {
    process.env.TZ = zone
    minute.value++
    return clock(0)
  })
  if (before === undefined) delete process.env.TZ
  else process.env.TZ = before
  minute.value++
  expect(told).toEqual(['00:00', '09:00'])
})
