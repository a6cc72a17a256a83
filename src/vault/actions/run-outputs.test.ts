/*
 * Swaps a step's output file for a named pipe with no writer, and checks that reading it yields no
 * outputs instead of waiting.
 */
import { execFileSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { dropOutputFile, makeOutputFile, readOutputs } from './run-outputs.ts'

test.skipIf(process.platform === 'win32')('a pipe in place of the output file holds nobody up', () => {
  const file = makeOutputFile()
  rmSync(file)
  execFileSync('mkfifo', [file])
  expect(readOutputs(file)).toEqual(new Map())
  dropOutputFile(file)
})
