/*
 * Checks that bytes in several encodings are read as the right text, and which bytes count as
 * mergeable text.
 */
import { expect, test } from 'vitest'
import { isMergeableText } from './mergeable-text.ts'
import { textOfBytes } from './text-of-bytes.ts'

// The third row mixes encodings in one file: only its second line is read as Windows' older
// letters, where byte 0x80 is "€".
test.each([
  ['UTF-8', 'grüße €\n', Buffer.from('grüße €\n')],
  ['what PowerShell writes with >', 'grüße €\n', Buffer.from('\ufeffgrüße €\n', 'utf16le')],
  [
    'what it adds to UTF-8',
    'grüße\nfür 5 €\n',
    Buffer.concat([Buffer.from('grüße\n'), Buffer.from('f\xfcr 5 \x80\n', 'latin1')]),
  ],
  ['a letter that was lost before', 'gr\ufffdße', Buffer.from('gr\ufffdße')],
])('%s is read', (_, text, bytes) => {
  expect(textOfBytes(bytes)).toBe(text)
})

test.each([
  ['plain text', 'grüße\n', 'utf8', true],
  ['Latin-1 text', 'grüße\n', 'latin1', false],
  ['bytes with a zero', 'a\0b', 'utf8', false],
] as const)('%s counts as text: %#', async (_, text, encoding, isText) => {
  expect(isMergeableText(Buffer.from(text, encoding))).toBe(isText)
})
