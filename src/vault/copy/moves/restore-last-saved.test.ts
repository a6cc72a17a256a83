import { chmodSync, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { restoreLastSaved } from './restore-last-saved.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

test('changed files are the last save’s again, with their marks, and the edits lie together aside', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1', 'b/b.txt': 'b1', 'c.txt': 'c1' })
  copy.write({ 'a.txt': 'a, edited', 'b/b.txt': 'b, edited', 'c.txt': 'c, edited' })
  copy.kelm('stage', 'a.txt')
  chmodSync(join(copy.root, 'a.txt'), 0o755)
  const restored = await restoreLastSaved(copy.root, ['a.txt', 'b/b.txt'])
  expect(restored).toMatchObject({ ok: true, setAside: { files: ['a.txt', 'b/b.txt'] } })
  const { setAside } = restored as { setAside: { folder: string } }
  expect(['a.txt', 'b/b.txt', 'c.txt'].map(copy.text)).toEqual(['a1', 'b1', 'c, edited'])
  expect(readFileSync(join(setAside.folder, 'b/b.txt'), 'utf8')).toBe('b, edited')
  expect(statSync(join(copy.root, 'a.txt')).mode & 0o111).toBe(0)
  expect(copy.kelm('--json', 'diff').match(/"path":"[^"]*"/g)).toEqual(['"path":"c.txt"'])
  expect(copy.kelm('status')).not.toContain('a.txt')
})

test('a folder stands for what was edited in it', async () => {
  const copy = realCopy(ann, 'folders')
  copy.save('first', { 'a.txt': 'a1', 'b/b.txt': 'b1', 'b/c/c.txt': 'c1' })
  copy.write({ 'a.txt': 'a2', 'b/b.txt': 'b2', 'b/c/c.txt': 'c2', 'b/new.txt': 'new' })
  expect(await restoreLastSaved(copy.root, ['b'])).toMatchObject({ setAside: { files: ['b/b.txt', 'b/c/c.txt'] } })
  expect(['a.txt', 'b/b.txt', 'b/c/c.txt', 'b/new.txt'].map(copy.text)).toEqual(['a2', 'b1', 'c1', 'new'])
})

test('edits of a version shown at a path stay with that version', async () => {
  const copy = clashingCopy(ann, 'clash')
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: ASIDE })
  const kept = copy.kelm('file', 'write', '--path', 'a.txt', '--output', join(copy.root, 'kept'))
  expect(kept).toBe('')
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await restoreLastSaved(copy.root, ['a.txt'])).toMatchObject({ ok: true })
  expect([copy.text('a.txt'), copy.text(ASIDE)]).toEqual([copy.text('kept'), 'hers, edited\n'])
})

test('many edits go aside in steps, between which the process does its other things', async () => {
  const copy = realCopy(ann)
  const names = Array.from({ length: 600 }, (_, n) => `${n}.txt`)
  const allOf = (text: string) => Object.fromEntries(names.map(name => [name, text]))
  copy.save('first', allOf('saved'))
  copy.write(allOf('edited'))
  const aside = join(copy.root, '.quarn/velloran-set-aside')
  let [known, mostAtOnce] = [0, 0]
  const look = () => {
    const now = existsSync(aside) ? readdirSync(aside, { recursive: true }).length : 0
    mostAtOnce = Math.max(mostAtOnce, now - known)
    known = now
  }
  const looks = setInterval(look, 1)
  const restored = await restoreLastSaved(copy.root, names).finally(() => clearInterval(looks))
  look()
  expect(restored).toMatchObject({ ok: true, setAside: { files: names } })
  expect(mostAtOnce).toBeLessThan(names.length / 2)
})
