import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { shellWord } from '../src/base/shell-word.ts'
import { installedQuarn } from '../src/install/installed-quarn.ts'

const NAMES = process.platform === 'win32' ? ['quarn.exe', 'quarn.cmd'] : ['quarn']

/** A text for an agent, whose commands name the tool in full where the agent would not find it by its name. */
export function withQuarnInFull(text: string): string {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  if (!text.includes('`quarn ') || quarnIn(folders)) return text
  // In a checkout it lies beside what was built.
  const place = installedQuarn() ?? quarnIn([join(__dirname, '..', '..', '..', 'bin')])
  if (!place) return text
  const word = shellWord(place)
  const inText = text.startsWith('{') ? JSON.stringify(word).slice(1, -1) : word
  return text.replaceAll('`quarn ', () => `\`${inText} `)
}

function quarnIn(folders: string[]): string | undefined {
  return folders.flatMap(folder => NAMES.map(name => join(folder, name))).find(existsSync)
}
