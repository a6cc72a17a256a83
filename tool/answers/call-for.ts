import { shellWord } from '../../src/base/shell-word.ts'
import type { Asked } from '../asked/project-named.ts'

/** A command to try next: with the project if the person named it, since the current folder may lie in another one. */
export function callFor({ named, project }: Asked, command: string, ...words: string[]): string {
  return ['quarn', command, ...(named ? [shellWord(project.name)] : []), ...words].join(' ')
}
