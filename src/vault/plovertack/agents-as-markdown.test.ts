import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { harnessTable, TABLE_END, TABLE_START } from './agents-as-markdown.ts'

test('the README holds the table of all agents as it is now', () => {
  const readme = readFileSync(new URL('./README.md', import.meta.url), 'utf8')
  expect(readme).toContain(`${TABLE_START}\n${harnessTable()}\n${TABLE_END}\n`)
})
