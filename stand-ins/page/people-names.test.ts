/*
 * Checks how people, agents and actions are put into words, from a label in a file's name up to a
 * group of saves. The functions get plain values, so who is signed in plays no part.
 */
import { expect, test } from 'vitest'
import { AUTHOR_DOMAIN } from '../../src/base/author-line.ts'
import { authorsOf, called, listed, makerOf } from './people-names.ts'

// `ben-d342` and `ben-1e03` both come out as Ben, so the mark stays. `ben-1e03 #12` and `ben-1e03
// #fd0587` are one word once cut at ` #`, so Ben is enough.
test.each([
  ['ben-1e03', ['ana-d342', 'ben-1e03'], 'Ben'],
  ['someone-ab12', ['ana-d342', 'someone-ab12'], '李雷'],
  ['sa-cd34', ['someone-ab12', 'sa-cd34'], 'Åsa Berg'],
  ['ben-1e03', ['ben-d342', 'ben-1e03'], 'Ben-1e03'],
  ['ben-1e03 #12', ['ben-1e03 #12', 'ben-1e03 #fd0587'], 'Ben'],
  ['zoeode', ['anaruiz', 'zoeode'], 'Zoë Ode'],
])('%s among %j is called %s', (label, all, name) => {
  const account = (id: string) => `<${id}@${AUTHOR_DOMAIN}>`
  const authors = [`李雷 ${account('ab12ef')}`, `Åsa Berg ${account('cd34ef')}`, 'Zoë Ode <zoe.ode@example.org>']
  expect(called(label, all, authors)).toBe(name)
})

test.each([
  [{ author: 'Ana Ruiz <ana@example.org>' }, 'Ana Ruiz'],
  [{ author: 'Ana', by: 'agent', agentName: 'maple-viper-83a' } as const, "Ana's AI agent maple-viper"],
  [{ author: 'Ana', by: 'agent', agent: 'action:sort' } as const, "Ana's action sort"],
])('a save that tells %j is by %s', (made, name) => {
  expect(makerOf(made)).toBe(name)
})

test('only people and files are counted where there are many: whoever lets something run sees each secret that it gets', () => {
  const names = ['a', 'b', 'c', 'd', 'a']
  expect([listed(names), listed(names, 'files')]).toEqual(['a, b, c and d', '4 files'])
})

test('an action is named where its owner made no save among these', () => {
  const [ana, ben, sort] = [
    { author: 'Ana' },
    { author: 'Ben' },
    { author: 'Ana', by: 'agent', agent: 'action:sort' } as const,
  ]
  // Ana has a save of her own here, so the action's save counts as hers and the doubled name falls
  // out. Without it, the action is named.
  expect(authorsOf([sort, ben, ana])).toBe('Ana and Ben')
  expect(authorsOf([sort, ben])).toBe("Ana's action sort and Ben")
})
