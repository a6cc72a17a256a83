import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../support/member.ts'
import { atTerminal, ended } from '../support/quarn.ts'

/** Nobody answers there. */
const NO_CLOUD = { VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9', VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9' }

test('scripts get one JSON text, also of a refusal, and words beside it', async () => {
  const ann = atTerminal('Ann', NO_CLOUD)
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const run = (words: string) => ended(ann.begin(words))
  await ann.quarn('init plans')
  const saved = await run('commit plans a.txt --json')
  expect([saved.status, JSON.parse(saved.out)]).toEqual([
    1,
    { ok: false, code: 'not_changed', unknown: ['a.txt'], error: saved.err.trim() },
  ])
  for (const words of ['nonsense', 'save', 'log --nonsense', 'clone'])
    expect(JSON.parse((await run(`${words} --json`)).out)).toMatchObject({ ok: false })
  writeAt(join(ann.home, 'plans/a.txt'), 'two\n')
  expect(JSON.parse((await run('commit plans --json')).out)).toMatchObject({ ok: true, saved: true, number: 2 })
  expect(await ann.refused('push nowhere')).toBe(
    'no project is named nowhere, and this folder is in none: `quarn list` shows them\n',
  )

  // What became of an earlier push is told once, beside the answer of whatever command comes next.
  const file = join(ann.userData, 'vault/projects.json')
  const list = JSON.parse(readFileSync(file, 'utf8'))
  list.projects[0].lastVerdict = {
    save: 'a'.repeat(64),
    verdict: 'superposed',
    paths: ['a.txt'],
    at: 1,
    cliTold: false,
  }
  writeFileSync(file, JSON.stringify(list))
  const first = await run('log plans --json')
  expect(JSON.parse(first.out)).toMatchObject({ ok: true, rows: [{ version: 2 }, { version: 1 }] })
  expect(first.err).toContain('both versions are kept')
  expect((await run('log plans')).err).toBe('')
})
