import { expect, test } from 'vitest'
import { formerly } from './paths.ts'
import { minute } from './state/minute.ts'
import { called, clock, has, makerOf, sentence } from './words.ts'

test.each([
  ['sign in first (`quarn auth login`)', 'Sign in first.'],
  ['overlaps a folder that is already a project', 'That folder lies in a project, or holds one.'],
  ['push it first (`quarn push`), or force', 'Send it first.'],
  ['it would be lost. Save and push first, or force to discard.', 'It would be lost. Save and send first.'],
  ['wait a moment. Or force to discard it.', 'Wait a moment.'],
  ['the vault could not take this push just now', 'The cloud could not take anything just now.'],
  ['they go up with the next push once it is back', 'They go up the next time you send once it is back.'],
  ['the sign-in this push was asked with has ended', 'The sign-in that was to send this has ended.'],
  ['saved here, not pushed yet: the push failed', 'Saved here, not sent yet: sending failed.'],
  ['push.txt and a-push are kept', 'push.txt and a-push are kept.'],
  ['that waits (or push it as yourself with `quarn push --wait`)', 'That waits.'],
  ['fix them first (or say yes to keep them: quarn resolve ... --yes)', 'Fix them first.'],
  [
    'nothing was saved: if you meant it, say yes (`quarn commit --yes`); if not, `quarn restore <path>` puts it back.',
    'Nothing was saved: if you meant it, say yes.',
  ],
  ['the vault cannot be reached right now (ECONNREFUSED)', 'The cloud cannot be reached right now.'],
  ['the vault cannot be reached right now (UND_ERR_SOCKET)', 'The cloud cannot be reached right now.'],
  ['could not save: ENOSPC: no space left on device, write', 'Could not save: the disk is full: make room there.'],
  ['a merge waits here. Finish it with `quarn resolve <project> mine` first', 'A merge waits here.'],
  ['a.txt is in superposition, with a copy beside it', 'a.txt is in two versions, with a copy beside it.'],
  ['a version\'s name cannot begin with "-": -x', 'A line\'s name cannot begin with "-": -x.'],
  ['pushing main: the vault does not answer', 'The cloud does not answer.'],
  ['no disk is here (yet)', 'No disk is here (yet)'],
])('%s: in the window, without the terminal’s commands', (told, shown) => {
  expect(sentence(told)).toBe(shown)
})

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
