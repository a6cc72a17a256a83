import { shellWord } from '../../base/shell-word.ts'
import { fmtSize } from '../../base/sizes.ts'

/** How to bring the files of a copy down that holds only its history and file list. */
export function accessWords(project: string, bytes: number | null): string {
  const name = shellWord(project)
  const toGet = bytes === null ? '' : ` (${fmtSize(bytes)} to get)`
  return `its history and file list are here and no file was downloaded yet${toGet}: \`quarn pull ${name} --all\` brings every file of the newest save, \`quarn pull ${name} --folders <a,b>\` or \`--files <x,y>\` only those, \`quarn pull ${name} <save> --all\` one save whole`
}
