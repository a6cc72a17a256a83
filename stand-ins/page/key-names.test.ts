/*
 * Checks that `pressed` names a shortcut held with Ctrl from both the sign a key writes and its
 * place, on several keyboard layouts.
 */
import { expect, test } from 'vitest'
import { pressed } from './key-names.ts'

test.each([
  ['s', 'KeyS', 'Ctrl s'],
  ['ы', 'KeyS', 'Ctrl s'],
  ['س', 'KeyS', 'Ctrl s'],
  ['б', 'Comma', 'Ctrl ,'],
  // On a French keyboard
  [',', 'KeyM', 'Ctrl ,'],
  ['q', 'KeyA', 'Ctrl q'],
  ['&', 'Digit1', 'Ctrl 1'],
  // On a Swedish one
  ['ö', 'Semicolon', 'Ctrl ö'],
])('with Ctrl, the key that writes "%s" at %s is %s', (key, code, name) => {
  expect(pressed({ key, code, ctrlKey: true } as KeyboardEvent)).toBe(name)
})
