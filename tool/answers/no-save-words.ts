import { shellWord } from '../../src/base/shell-word.ts'
import type { Asked } from '../asked/project-named.ts'
import { callFor } from './call-for.ts'

/** Why a command that takes a path and a save finds no such save: people give the two the other way round, too. */
export function noSaveWords(asked: Asked, command: string, save = ''): string {
  const [path = ''] = asked.rest
  if (/^#?\d+$/.test(path) && save !== '')
    return `the save goes behind the path: ${callFor(asked, command, shellWord(save), path)}`
  return `no save ${save} in this project: \`quarn log\` lists them`
}
