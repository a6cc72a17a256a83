/*
 * Runs the signals of file-versions.ts against a pretended history of three saves, then against
 * renames among the changed files. Both tests share the loaded modules, and the effect that
 * follows a rename starts with the import in the first one.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('a save older than the versions that are told is compared with nothing newer', async () => {
  const versions = [9, 8, 7].map(version => ({ version, signature: `s${version}`, parents: [], date: '' }))
  const place = { screen: 'changes', project: '/marsh', file: 'birds.md' }
  pretendBrowser({ vaultFileHistory: async () => versions }, place)
  const [{ before, changes }, { at }] = await Promise.all([import('./file-versions.ts'), import('./time-line.ts')])
  // Until the history has loaded, `before` is undefined for any save, which would prove nothing.
  await expect.poll(() => changes.value).toHaveLength(3)
  const beforeSave = (version: number) => {
    at.value = { signature: `s${version}` } as typeof at.value
    return before.value?.version
  }
  // s8 is at index 1, so the next one is 7. s2 is not found, and without the check for that the
  // search would start at index 0 and give 9.
  expect([beforeSave(8), beforeSave(2)]).toEqual([7, undefined])
})

test('whoever renames the file that they look at goes on looking at it, and nobody else is led anywhere', async () => {
  const [{ changed }, { choose, file }] = await Promise.all([import('./changes.ts'), import('./place.ts')])
  const { at, shown } = await import('./time-line.ts')
  const change = async (...files: object[]) => {
    changed.value = files as typeof changed.value
    // Longer than the 500 ms that the effect waits before it follows a rename.
    await new Promise(later => setTimeout(later, 700))
    return file.value
  }
  // In an earlier save it has its former name.
  shown.value = at.value = { signature: 'a' } as typeof at.value
  choose('birds.md')
  expect(await change({ rel: 'herons.md', from: 'birds.md', change: 'M' })).toBe('birds.md')
  shown.value = at.value = undefined
  choose(undefined)
  // With no file chosen and no `from`, both sides are undefined; they must not count as a match
  // and open new.md.
  expect(await change({ rel: 'new.md', change: 'A' })).toBe(undefined)
  choose('birds.md')
  expect(await change({ rel: 'herons.md', from: 'birds.md', change: 'M' })).toBe('herons.md')
})
