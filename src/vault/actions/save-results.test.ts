/*
 * Checks how a step's output file is read and filled into a save's message, with real files in the
 * temporary folder.
 */
import { execFileSync } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { dropOutputFile, filledMessage, makeOutputFile, readOutputs } from './save-results.ts'

test('outputs fill a message; what no output names stays', () => {
  const file = makeOutputFile()
  // Only the first and last lines count: one has an empty name, one no equals sign. The later
  // `version` wins, split at its first equals sign.
  writeFileSync(file, 'version=1.1\n=none\nno value\n version = 1.2=b \n')
  const outputs = readOutputs(file)
  dropOutputFile(file)
  expect([...outputs]).toEqual([['version', '1.2=b']])
  expect(filledMessage('Build {version} ({count} files) {other} {a b}', outputs, 3)).toBe(
    'Build 1.2=b (3 files) {other} {a b}',
  )
  expect(readOutputs(file).size).toBe(0)
})

test.skipIf(process.platform === 'win32')('a pipe in place of the output file holds nobody up', () => {
  const file = makeOutputFile()
  rmSync(file)
  execFileSync('mkfifo', [file])
  expect(readOutputs(file)).toEqual(new Map())
  dropOutputFile(file)
})
