import { expect, test } from 'vitest'
import { folderWith } from '../../../test/support/folder-with.ts'
import { calledHere } from './add-folder.ts'

test.each([
  ['the folder', 'Bank\u202e\u001b[2J', {}],
  ['the file with its name', 'copy', { '.velloran.json': '{"name":"Bank\\u202e\\u001b[2J"}' }],
])('no project turns text around or steers a terminal by what %s is called', (_, folder, files) => {
  expect(calledHere(folderWith(folder, files))).toEqual({ name: 'Bank' })
})
