import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { editAgentFiles, readText, writeAtomic } from './agent-file.ts'

test('what the agent itself writes meanwhile is kept', () => {
  const file = join(tempFolder(), 'settings.json')
  writeFileSync(file, 'a')
  let isFirst = true
  editAgentFiles(() => {
    const text = readText(file)
    if (isFirst) writeFileSync(file, 'ab')
    isFirst = false
    writeAtomic(file, `${text} ours`)
  })
  expect(readFileSync(file, 'utf8')).toBe('ab ours')
})
