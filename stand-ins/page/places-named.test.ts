import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const HOUSE = join(import.meta.dirname, '..', '..')
const page = textOf('stand-ins/page')
const places = [
  // Projects and folders stand there between the same marks.
  ...namedIn(readFileSync(join(HOUSE, 'README.md'), 'utf8'), /(?<!\b(?:project|folder) )\b_([^_\n]+)_\b/g),
  ...namedIn(page, /“([A-Z][^”\n]*)”/g),
  ...namedIn(textOf('stand-ins/cloud'), /\bwhere "([A-Z][^"\n]*)"/g),
  ...namedIn(textOf('src'), /\b(?:in Settings, under|the project's) ([A-Z]\w+(?: \w+)*)/g),
]

test.each([...new Set(places)])('"%s", which a sentence names, stands in the window', place => {
  // Straight quotes or a tag end a label, or the name or number that it goes on with.
  expect(page).toMatch(new RegExp(`['"\`>\\n]\\s*${place}\\s*(['"\`<]|\\$?\\{)`))
})

function namedIn(text: string, named: RegExp): string[] {
  return [...text.matchAll(named)].map(([, place]) => place!)
}

/** All that stands in the files of a folder, without their tests. */
function textOf(folder: string): string {
  return readdirSync(join(HOUSE, folder), { recursive: true, encoding: 'utf8' })
    .filter(file => /\.tsx?$/.test(file) && !/\.test\.ts$/.test(file))
    .map(file => readFileSync(join(HOUSE, folder, file), 'utf8'))
    .join('\n')
}
