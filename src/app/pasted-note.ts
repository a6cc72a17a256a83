import { mkdir } from 'node:fs/promises'
import { isDeviceName } from '../base/file-names.ts'
import { plainLine } from '../base/plain-text.ts'
import { type Refused, refused } from '../base/refused.ts'
import { DOTS_AT_END } from '../base/texts.ts'
import { pastedNotesFolder } from './ask-before-changing.ts'
import { writeNewFile } from './change-files.ts'

const TITLE_MOST = 28
/** A title that is cut ends with a whole word, unless little would be left of it. */
const WORD_END_LEAST = 14

/** Makes a file of a pasted text, named after its first line. */
export async function stagedNote(text: string): Promise<{ ok: true; path: string } | Refused> {
  if (text.trim() === '') return refused('nothing to write')
  await mkdir(pastedNotesFolder(), { recursive: true })
  return { ok: true, path: await writeNewFile(pastedNotesFolder(), `${noteTitle(text)}.md`, text) }
}

export function noteTitle(text: string, now = new Date()): string {
  const line = text.split(/\r\n|\r|\n/).find(one => one.trim() !== '') ?? ''
  // Marks of a heading, a quote or a list, and what no file may be called.
  const words = plainLine(line.replace(/^[\s#>*\-+\d.)]+/, '').replace(/[<>:"/\\|?*\- ]/g, ' '))
  const letters = [...words]
  let title = letters.slice(0, TITLE_MOST).join('')
  if (letters.length > TITLE_MOST && title.lastIndexOf(' ') >= WORD_END_LEAST) {
    title = title.slice(0, title.lastIndexOf(' '))
  }
  title = title.replace(DOTS_AT_END, '')
  return title === '' || isDeviceName(title) ? `Pasted ${now.toISOString().slice(0, 19).replace(/[T:]/g, '-')}` : title
}
