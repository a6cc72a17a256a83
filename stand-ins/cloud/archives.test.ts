/*
 * Checks tar and zip archives by unpacking them with outside programs, and by comparing reads from
 * later places with the tail of a full read. Both tests share FILES, whose bytes are held in
 * memory, and unpack into temporary folders. The machine needs tar and python3 to run them.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { type ArchivedFile, archiveFrom, tarOf, zipOf } from './archives.ts'

/**
 * The folders alone are 156 characters, past the 100 bytes of a plain tar name, so this path takes
 * the extended header. Its two non-ASCII letters make byte and character counts differ.
 */
const LONG = `${'a folder with a long name/'.repeat(6)}größe.txt`
const CONTENT: Record<string, string> = { 'a.txt': 'one', 'empty.txt': '', [LONG]: 'x'.repeat(5000) }
const FILES: ArchivedFile[] = Object.entries(CONTENT).map(([path, text]) => {
  const bytes = Buffer.from(text)
  return { path, size: bytes.length, read: (start, end) => bytes.subarray(start, end) }
})
FILES[0]!.executable = true
const TIME = Date.UTC(2026, 4, 1)

test.each([
  ['tar', tarOf(FILES, TIME), ['tar', 'xf']],
  ['zip', zipOf(FILES, TIME)!, ['python3', '-m', 'zipfile', '-e']],
] as const)(
  'a %s is as long as it says, opens with the usual tool, and can be read on from anywhere',
  (kind, archive, tool) => {
    const whole = Buffer.concat([...archiveFrom(archive, 0)])
    expect(whole.length).toBe(archive.total)
    // In the tar, 600 falls in the padding after `one`; in the zip, in the content of the long
    // file. The last place lies in the closing zeros of the tar, and 8 bytes before the end record
    // of the zip.
    for (const from of [1, 600, archive.total - 30]) {
      expect(Buffer.concat([...archiveFrom(archive, from)]).equals(whole.subarray(from))).toBe(true)
    }

    const folder = tempFolder(kind)
    const out = join(folder, 'out')
    mkdirSync(out)
    writeFileSync(join(folder, 'archive'), whole)
    const [program, ...args] = tool
    execFileSync(program, [...args, join(folder, 'archive'), ...(kind === 'zip' ? [out] : ['-C', out])])
    for (const [path, text] of Object.entries(CONTENT)) expect(readFileSync(join(out, path), 'utf8')).toBe(text)
  },
)

test('a program stays one in an archive', () => {
  const folder = tempFolder('tar')
  writeFileSync(join(folder, 'archive'), Buffer.concat([...archiveFrom(tarOf(FILES, TIME), 0)]))
  execFileSync('tar', ['xf', join(folder, 'archive'), '-C', folder])
  // 0o100 is the owner's right to run the file.
  const isProgram = (path: string) => (statSync(join(folder, path)).mode & 0o100) !== 0
  expect(['a.txt', 'empty.txt'].map(isProgram)).toEqual([true, false])
})
