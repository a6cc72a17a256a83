import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { fileStamp } from './put-in-place.ts'
import { freePlaces, restoreSetAside, setAsideFiles } from './set-aside.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('what was set aside comes back over a text that may go, and not over one that is typed while that is compared', async () => {
  const copy = realCopy(ann, 'aside')
  const files = ['a.txt', 'b.txt', 'c.txt']
  copy.write(Object.fromEntries(files.map(file => [file, 'mine'])))
  const { run } = setAsideFiles(copy.root, files)
  copy.write({ 'a.txt': 'written by a sync', 'b.txt': 'written by a sync' })
  const free = await freePlaces(copy.root, files, path => {
    if (path === 'b.txt') copy.write({ 'b.txt': 'typed meanwhile' })
    return true
  })
  expect(restoreSetAside(copy.root, run, path => free.get(path))).toMatchObject({ files: ['b.txt'] })
  expect(files.map(copy.text)).toEqual(['mine', 'typed meanwhile', 'mine'])
})

test('what was set aside comes back in place of an empty folder, and never of one that somebody uses', () => {
  const copy = realCopy(ann, 'folders')
  const files = ['a.txt', 'b.txt']
  copy.write(Object.fromEntries(files.map(file => [file, 'mine'])))
  const { run } = setAsideFiles(copy.root, files)
  copy.write({ 'b.txt/in': 'written there since' })
  mkdirSync(join(copy.root, 'a.txt'))
  const places = new Map([
    ['a.txt', 'none'],
    ['b.txt', fileStamp(join(copy.root, 'b.txt'))],
  ])
  expect(restoreSetAside(copy.root, run, path => places.get(path))).toMatchObject({ files: ['b.txt'] })
  expect(['a.txt', 'b.txt/in'].map(copy.text)).toEqual(['mine', 'written there since'])
})
