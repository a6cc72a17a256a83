import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { editAgentFiles, readText, writeAtomic } from './agent-file.ts'

vi.mock('node:fs', { spy: true })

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

test.each([
  [3, 'new'],
  [1000, 'old'],
])('a file that its agent holds open for %i tries then has the %s text, with nothing beside it', (tries, text) => {
  const file = join(tempFolder(), 'settings.json')
  writeFileSync(file, 'old')
  const busy = () => {
    throw Object.assign(new Error('busy'), { code: 'EBUSY' })
  }
  for (let n = 0; n < tries; n++) vi.mocked(renameSync).mockImplementationOnce(busy)
  try {
    writeAtomic(file, 'new')
  } catch {}
  vi.mocked(renameSync).mockReset()
  expect(readFileSync(file, 'utf8')).toBe(text)
  expect(readdirSync(dirname(file))).toHaveLength(1)
})
