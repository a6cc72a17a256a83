/*
 * Runs moveToTrash as on Linux against real folders, then reads back the `files` and `info`
 * folders of the trash. Before each test XDG_DATA_HOME points to a new temporary folder, which
 * keeps the person's own trash out of it. The last test needs a second drive and removes by hand
 * what it put there.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { moveToTrash } from './trash.ts'

/** Memory that is a drive of its own. */
const OTHER_DRIVE = '/dev/shm'

let folder: string
let trash: string
beforeEach(() => {
  folder = tempFolder('full of things')
  const data = tempFolder('data')
  vi.stubEnv('XDG_DATA_HOME', data)
  trash = join(data, 'Trash')
})
afterEach(() => vi.unstubAllEnvs())

test('what is moved there can be found, with the place it had', async () => {
  for (const content of ['first', 'second']) {
    writeFileSync(join(folder, 'a plan.txt'), content)
    await moveToTrash(join(folder, 'a plan.txt'), 'linux')
  }
  expect(readdirSync(folder)).toEqual([])
  expect(readFileSync(join(trash, 'files', 'a plan.txt'), 'utf8')).toBe('first')
  // The note `a plan.txt.trashinfo` is taken by now, so the number goes before its ending, and the
  // file follows the note's name.
  expect(readFileSync(join(trash, 'files', 'a plan.txt.2'), 'utf8')).toBe('second')
  const note = readFileSync(join(trash, 'info', 'a plan.txt.trashinfo'), 'utf8')
  expect(note).toMatch(
    /^\[Trash Info\]\nPath=\/.+full%20of%20things.*\/a%20plan\.txt\nDeletionDate=\d{4}-\d\d-\d\dT[\d:]{8}\n$/,
  )
})

test('a name may be as long as the disk lets it', async () => {
  const path = join(folder, 'ü'.repeat(127))
  writeFileSync(path, '')
  await moveToTrash(path, 'linux')
  // Each ü is two bytes in UTF-8 and `.trashinfo` adds ten: 122 make 254 bytes, 123 would make
  // 256, past the usual limit of 255.
  expect(readdirSync(join(trash, 'files'))).toEqual(['ü'.repeat(122)])
})

test('what is not there is said to be missing, and leaves no note', async () => {
  await expect(moveToTrash(join(folder, 'nothing'), 'linux')).rejects.toThrow('ENOENT')
  // The path is looked up before any folder is made.
  expect(existsSync(trash)).toBe(false)
})

const hasOtherDrive = existsSync(OTHER_DRIVE) && statSync(OTHER_DRIVE).dev !== statSync('/tmp').dev
test.skipIf(!hasOtherDrive)('a folder on another drive goes into the trash of that drive', async () => {
  const name = `velloran-${process.pid}`
  mkdirSync(join(OTHER_DRIVE, name, 'inside'), { recursive: true })
  await moveToTrash(join(OTHER_DRIVE, name), 'linux')
  // Which one it is depends on whether the drive has a shared `.Trash` folder with the sticky bit.
  const there = [join(OTHER_DRIVE, `.Trash-${process.getuid!()}`), join(OTHER_DRIVE, '.Trash', `${process.getuid!()}`)]
  const place = there.map(it => join(it, 'files', name)).find(existsSync)!
  const note = join(dirname(dirname(place)), 'info', `${name}.trashinfo`)
  expect(existsSync(join(place, 'inside'))).toBe(true)
  expect(readFileSync(note, 'utf8')).toContain(`\nPath=${name}\n`)
  await rm(place, { recursive: true })
  await rm(note)
})
