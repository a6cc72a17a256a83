import { shellWord } from '../../src/base/shell-word.ts'

/** Why a command that takes a path and a save finds no such save: people give the two the other way round, too. */
export function noSaveWords(command: string, [path = '']: string[], save = ''): string {
  if (/^#?\d+$/.test(path) && save !== '')
    return `the save goes behind the path: quarn ${command} ${shellWord(save)} ${path}`
  return `no save ${save} in this project: \`quarn log\` lists them`
}
