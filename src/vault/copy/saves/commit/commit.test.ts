import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { become, HOUSE, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../../test/support/real-copy.ts'
import { scriptedKelm } from '../../../../../test/support/scripted-kelm.ts'
import { resetForTests as readSwitchesAgain } from '../../../engine/environment-switches.ts'
import { commitRun } from '../../../engine/output/commit-output.ts'
import { resetForTests as endResidents } from '../../../engine/residents/resident-pool.ts'
import { commitVersion } from './commit.ts'
import { commitFailDetail, commitRefusal } from './commit-refusal.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

afterEach(() => {
  delete process.env.VELLORAN_SAVE_BY
  Object.assign(process.env, ann.env)
})

test('a save of named files is refused while others are staged, and stages nothing', async () => {
  const copy = realCopy(ann, 'others')
  copy.write(Object.fromEntries(['1', '2', '3', '4', '5', '6', '7', 'mine'].map(name => [name, name])))
  copy.kelm('stage', '1', '2', '3', '4', '5', '6', '7')
  const run = await commitVersion(copy.root, 'mine', { paths: ['mine'], offline: true })
  expect(run).toEqual({
    ok: false,
    out: 'you have staged files: save them first, or name them in this save (1, 2, 3, 4, 5 and 2 more); nothing was saved',
  })
  expect(copy.kelm('status')).not.toContain('mine')
})

test('a save carries its author, who made it and further metadata', async () => {
  const copy = realCopy(ann, 'marks')
  copy.write({ 'a.md': 'a' })
  copy.kelm('stage', '.', '--scan')
  process.env.VELLORAN_SAVE_BY = 'agent'
  expect((await commitVersion(copy.root, '--help', { offline: true, metadata: { 'velloran.settled': '{}' } })).ok).toBe(
    true,
  )
  const row = copy.kelm('--json', 'history', '1')
  for (const text of ['"data":"Ann"', '"data":"--help"', '"velloran.by"', '"velloran.settled"'])
    expect(row).toContain(text)
})

test('an older engine takes the marks before the save', async () => {
  const copy = realCopy(ann, 'older')
  process.env.VELLORAN_SAVE_BY = 'person'
  process.env.VELLORAN_KELM_RESIDENT = '0'
  readSwitchesAgain()
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`
    if (argv.includes('--metadata')) return err("[Error] unexpected argument '--metadata'"), 2
    if (argv.includes('set')) require('fs').writeFileSync('marked', argv.join(' '))
    if (argv.includes('commit')) out(require('fs').existsSync('marked') ? 'Signature : ${'a'.repeat(64)}' : 'unmarked')
  `)
  const run = await commitVersion(copy.root, 'x', { offline: true })
  expect(run).toMatchObject({ ok: true, out: expect.stringContaining('Signature') })
})

test.each([
  ['x\n[Error] Commit failed: the disk is slow (fork patch 7)\n', 'the save was refused: the disk is slow'],
  ['[Error] something else\nat kelm-store/src.rs:4\n', 'something else'],
  ['[Error] Tree invalid format', expect.stringContaining('made by an older version of Velloran')],
])('%j is told as %s', (out, words) => {
  expect(commitRefusal(out)).toEqual(words)
})

test('a copy behind its branch is told which save to catch up to', async () => {
  const copy = realCopy(ann, 'behind')
  const first = copy.save('first', { 'a.md': '1' })
  copy.save('second', { 'a.md': '2' })
  copy.kelm('sync', first, '--reset')
  const run = commitRun({ ok: false, out: 'Branch has been advanced by another instance' })
  expect(await commitFailDetail(copy.root, run)).toMatch(
    /^Can't save yet: this folder is on v1 of main, and main has moved on to v2 \(saved by Ann, .+\)\. Catch up to v2 first/,
  )
})

test('a save counts although the engine died before it could say so', async () => {
  const copy = realCopy(ann, 'unsaid')
  process.env.VELLORAN_KELM_RESIDENT = '1'
  endResidents()
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`
    const { status } = require('child_process').spawnSync('${join(HOUSE, 'bin', 'kelm')}', argv, { stdio: ['ignore', 'inherit', 'inherit'] })
    if (argv.includes('commit') && process.argv.includes('--stdio')) process.exit(1)
    return status
  `)
  readSwitchesAgain()
  copy.write({ 'a.md': 'a' })
  copy.kelm('stage', '.', '--scan')
  expect(await commitVersion(copy.root, 'mine', { offline: true })).toMatchObject({ ok: true, save: { number: 1 } })
  expect(await commitVersion(copy.root, 'mine', { offline: true })).toMatchObject({ ok: false, noSave: 'nothing new' })
})
