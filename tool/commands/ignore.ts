import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { ignorePath } from '../../src/vault/copy/moves/ignore-path.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, count, refuseCall, shown } from '../answer.ts'
import { inProjectAt, projectPaths } from '../project-named.ts'

export function ignore(command: Command): void {
  command
    .usage('[project] <path>')
    .argument('<words...>')
    .addHelpText(
      'after',
      `
The file or folder stays here, and no save takes it from now on. The others' copies of it go with their next pull, and
earlier saves keep it. What is left out so stands in the project's file .quarnignore, which you can edit.

Example:
  quarn ignore build`,
    )
    .action((words: string[]) =>
      inProjectAt(words, async asked => {
        const [path, ...more] = projectPaths(asked, asked.rest)
        if (!path || path === '.') return refuseCall('which file or folder?')
        if (more.length > 0) return refuseCall('one file or folder at a time')
        const { root, project } = asked
        const stopped = await ignorePath(root, path)
        answer(stopped, ({ saved, number, left = [] }) => [
          `no save takes ${shown(path)} any more; it stays here`,
          saved
            ? `saved #${number}${left.length > 0 ? `, without ${count(left.length, 'file')} of it` : ''}`
            : undefined,
        ])
        if (!stopped.ok && /[*?]/.test(path))
          advise('  a pattern goes into the file .quarnignore, as a line of its own')
        if ('aside' in stopped) advise(stopped.aside)
        if (!stopped.ok || !stopped.left?.length) return
        const name = shellWord(project.name)
        advise([
          isPublished(root) ? `  the others hear of it with: quarn push ${name}` : undefined,
          `  earlier saves still hold it, and this erases it there: quarn obliterate ${name} ${shellWord(path)}`,
        ])
      }),
    )
}
