/*
 * Zips small document bodies in memory and checks the words read back, and that bytes without an
 * archive give undefined.
 */
import { expect, test } from 'vitest'
import { zipped } from '../../test/support/zip.ts'
import { wordText } from './word-text.ts'

function documentOf(body: string) {
  const text = `<?xml version="1.0"?><w:document><w:body>${body}</w:body></w:document>`
  return new Uint8Array(
    zipped([
      { name: '[Content_Types].xml', text: '<Types/>' },
      { name: 'word/document.xml', text },
    ]),
  )
}

// In the second case the tab stop in `w:tabs` has an attribute, so only the bare `<w:tab/>`
// becomes a tab; break and paragraph end add a newline each.
test.each([
  [
    '<w:p><w:r><w:t>The tide </w:t></w:r><w:r><w:t xml:space="preserve">went &lt;out&gt;</w:t></w:r></w:p>',
    'The tide went <out>\n',
  ],
  ['<w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr><w:r><w:tab/><w:t>é</w:t><w:br/></w:r></w:p>', '\té\n\n'],
  ['<w:p><w:del><w:r><w:delText>struck out</w:delText></w:r></w:del></w:p>', '\n'],
])('%s', async (body, text) => {
  expect(await wordText(documentOf(body))).toBe(text)
})

// Empty input puts the search for the archive's end at -22, so nothing is read; the longer one is
// searched down to 0.
test.each(['', 'no archive at all, but long enough to hold the end of one'])('"%s" is no document', async bytes => {
  expect(await wordText(new TextEncoder().encode(bytes))).toBeUndefined()
})
