import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { AROUND_ENGINE_RUNS } from '../../around-engine-runs.ts'
import { setAroundRuns } from '../../engine/engine-run.ts'
import { createBranch, currentBranchOf } from '../../history/branches.ts'
import { stillUnshared } from '../../never-share/still-unshared.ts'
import type { SwitchProgress } from '../../turns/progress.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { switchBranch } from './branch-switch.ts'
import { ignorePath } from './ignore-path.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

/** A copy on "draft", where `a.txt` says "draft"; on "main" it says "main". */
async function twoBranches() {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'main', '.quarnignore': 'build/\n' })
  expect(await createBranch(copy.root, 'draft')).toEqual({ ok: true, branch: 'draft' })
  expect(await switchBranch(copy.root, ' draft ')).toEqual({ ok: true, branch: 'draft' })
  copy.save('on draft', { 'a.txt': 'draft', 'b.txt': 'b' })
  return copy
}

test('a switch brings the other branch and tells how far it is', async () => {
  const copy = await twoBranches()
  const told: SwitchProgress[] = []
  expect(await switchBranch(copy.root, 'main', progress => told.push(progress))).toEqual({ ok: true, branch: 'main' })
  expect(copy.text('a.txt')).toBe('main')
  expect(told.at(-1)).toMatchObject({ branch: 'main', phase: 'done', files: 2, total: 2 })
  expect(await currentBranchOf(copy.root)).toEqual({ ok: true, branch: 'main' })
})

test('never-share rules go along from branch to branch, and stop no switch', async () => {
  const copy = await twoBranches()
  const list = 'build/\n# of this branch\nout/\n'
  copy.save('rules', { '.quarnignore': list })
  expect(await switchBranch(copy.root, 'main')).toEqual({ ok: true, branch: 'main', keptNeverShare: ['out/'] })
  expect(copy.text('.quarnignore')).toBe('build/\nout/\n')
  expect(await switchBranch(copy.root, 'draft')).toEqual({ ok: true, branch: 'draft' })
  expect(copy.text('.quarnignore')).toBe(list)
  copy.write({ '.quarnignore': `${list}# a note\n` })
  expect(await switchBranch(copy.root, 'main')).toMatchObject({ ok: false })
  expect(copy.text('.quarnignore')).toBe(`${list}# a note\n`)
})

test('a rule that goes along opens nothing on the way', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a', '.quarnignore': 'build/\n' })
  await createBranch(copy.root, 'old')
  expect(await ignorePath(copy.root, 'a.txt')).toMatchObject({ ok: true, left: ['a.txt'] })
  expect(await switchBranch(copy.root, 'old')).toMatchObject({ ok: true, keptNeverShare: ['/a.txt'] })
  expect(stillUnshared(copy.root)).toEqual([])
})

test('a new name of the project, which no list of changes shows, stops no switch', async () => {
  const copy = await twoBranches()
  const named = (name: string) => JSON.stringify({ name }, null, 2)
  copy.save('renamed', { '.velloran.json': named('two') })
  copy.write({ '.velloran.json': named('three'), 'a.txt': 'my edit' })
  const error = 'save first: you have unsaved changes to a.txt, which the incoming version also changes'
  expect(await switchBranch(copy.root, 'main')).toEqual({ ok: false, error })
  expect(copy.text('.velloran.json')).toBe(named('three'))
  copy.write({ 'a.txt': 'draft' })
  expect(await switchBranch(copy.root, 'main')).toMatchObject({ ok: true })
  expect(copy.text('.velloran.json')).toBeNull()
})

test('unsaved edits in the way hold a switch up, others go along', async () => {
  const copy = await twoBranches()
  copy.write({ 'a.txt': 'my edit', 'new.txt': 'new' })
  expect(await switchBranch(copy.root, 'main')).toEqual({
    ok: false,
    error: 'save first: you have unsaved changes to a.txt, which the incoming version also changes',
  })
  expect(await currentBranchOf(copy.root)).toEqual({ ok: true, branch: 'draft' })
  copy.write({ 'a.txt': 'draft' })
  expect(await switchBranch(copy.root, 'main')).toMatchObject({ ok: true })
  expect(['a.txt', 'new.txt'].map(copy.text)).toEqual(['main', 'new'])
})

test('a copy that stays on its branch because the engine refused is not taken for one that switched', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  copy.save('second', { 'a.txt': 'a2' })
  copy.kelm('sync', first)
  copy.write({ 'a.txt': 'my edit' })
  expect(await switchBranch(copy.root, 'main')).toMatchObject({ ok: false })
  expect(copy.text('a.txt')).toBe('my edit')
})

test('a switch waits for the save that runs', async () => {
  const copy = await twoBranches()
  copy.write({ 'b.txt': 'saved on draft' })
  const [saved, switched] = await Promise.all([saveNow(copy.root, 'late'), switchBranch(copy.root, 'main')])
  expect([saved, switched]).toMatchObject([{ ok: true, saved: true }, { ok: true }])
  expect(copy.text('b.txt')).toBe(null)
  expect(await switchBranch(copy.root, 'draft')).toMatchObject({ ok: true })
  expect(copy.text('b.txt')).toBe('saved on draft')
})

test('a version shown here is put away for the switch and shown again after it', async () => {
  const copy = clashingCopy(ann, 'clash')
  setAroundRuns(AROUND_ENGINE_RUNS)
  await createBranch(copy.root, 'draft')
  await swapSuperposition(copy.root, 'a.txt', { to: ASIDE })
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await switchBranch(copy.root, 'draft')).toEqual({ ok: true, branch: 'draft' })
  expect(['a.txt', ASIDE].map(copy.text)).toEqual(['hers, edited\n', 'hers, edited\n'])
  expect(copy.kelm('--json', 'history', '1')).not.toContain('hers')
})

test.each([
  ['', 'which version?'],
  ['--bare', 'a version\'s name cannot begin with "-": --bare'],
  ['none', 'no version called none'],
])('a switch to "%s" is refused: %s', async (name, error) => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a' })
  expect(await switchBranch(copy.root, name)).toEqual({ ok: false, error })
})
