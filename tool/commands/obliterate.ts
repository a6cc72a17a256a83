import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { obliterateFile } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { advise, adviseOn, answer, refuseCall, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { wasSaved } from '../path-named.ts'
import { drawProgress } from '../progress.ts'
import { inProjectAt, projectPaths, refuseUnfound } from '../project-named.ts'

export function obliterate(command: Command): void {
  command
    .usage('[project] <paths...> [options]')
    .argument('<words...>')
    .option('-y, --yes', 'without being asked')
    .addHelpText('after', '\nExample:\n  quarn obliterate passwords.txt')
    .action((words: string[], { yes }: { yes?: true }) =>
      inProjectAt(words, async asked => {
        const paths = projectPaths(asked, asked.rest).filter(path => path !== '.')
        if (paths.length === 0) return refuseCall('which files?')
        const unknown = await firstUnknown(asked.root, paths)
        if (unknown !== undefined) return refuseUnfound(asked, `no save holds ${shown(unknown)}: nothing was erased`)
        const files = paths.map(shown).join(', ')
        const where = isPublished(asked.root) ? 'here and in the cloud' : 'on this computer'
        const what = `this deletes ${files}, and erases it from every save, ${where}: nothing brings it back`
        if (!(await agreed(what, yes))) return
        drawProgress('erasing')
        const erased = await obliterateFile(asked.root, paths)
        const areGone = paths.length === 1 ? `${files} is deleted` : `${files} are deleted`
        answer(erased, ({ stayedPieces }) =>
          stayedPieces
            ? `${areGone}, but not all of it could be erased`
            : `${areGone}, and ${paths.length === 1 ? 'its' : 'their'} text is erased from every save, ${where}`,
        )
        if ('warning' in erased) advise(erased.warning)
        if (erased.ok && isPublished(asked.root)) advise('copies on other computers may still hold it')
        adviseOn(erased, asked)
      }),
    )
}

/** A path that the project never had: what cannot be undone is not done on half of a mistyped line. */
async function firstUnknown(root: string, paths: string[]): Promise<string | undefined> {
  for (const path of paths) {
    if (!existsSync(join(root, path)) && !(await wasSaved(root, path))) return path
  }
  return undefined
}
