/*
 * Checks that the folders counted as here follow from the view's text, and that switching b off
 * gives the expected list of paths to leave out.
 */
import { expect, test } from 'vitest'
import { readViewText } from '../../../src/vault/rules/view-lines.ts'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

pretendBrowser()
/**
 * Loaded after the pretended browser is set up; a static import would be evaluated before that
 * call.
 */
const { foldersHere, leftOut } = await import('./files-here.tsx')

test.each([
  ['', ['a', 'b', 'c'], ['b']],
  ['/a/\n', ['b', 'c'], ['a', 'b']],
  ['/a/\n/.env\n/c/raw/\n', ['b', 'c'], ['.env', 'c/raw', 'a', 'b']],
  ['**\n!/b/\n!/c/\n/c/.env\n', ['b', 'c'], ['c/.env', 'a', 'b']],
])('with the view %j the folders %j are here, and without b it leaves out %j', (text, here, out) => {
  const [view, folders] = [readViewText(text), ['a', 'b', 'c']]
  expect(foldersHere(view, folders)).toEqual(here)
  expect(
    leftOut(
      view,
      folders,
      here.filter(name => name !== 'b'),
    ),
  ).toEqual(out)
})
