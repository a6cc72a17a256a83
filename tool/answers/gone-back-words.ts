import { shellWord } from '../../src/base/shell-word.ts'
import type { GoneBack } from '../../src/vault/copy/saves/commit/gone-back.ts'
import { count } from './answer.ts'

/** Tells what a save takes back that is made from an earlier save. */
export function goneBackWords(name: string, { on, files }: GoneBack): string {
  const what = files === undefined ? 'files' : count(files, 'file')
  return `this copy stands on #${on}: a save of every change, also one made by itself, takes ${what} back to how they were there (\`quarn pull ${shellWord(name)}\` goes to the newest instead)`
}
