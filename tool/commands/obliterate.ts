import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { fileHistoryPage, obliterateFile, tidyProject } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, count, refuse, refuseCall, shown } from '../answers/answer.ts'
import { drawProgress } from '../answers/progress-line.ts'
import { agreed } from '../asked/agreed.ts'
import { inProject, inProjectAt, projectPaths } from '../asked/project-named.ts'
import { adviseOn } from '../steps/refusal-advice.ts'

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
        if (unknown !== undefined) return refuse(`no save holds ${shown(unknown)}: nothing was erased`)
        const files = paths.map(shown).join(', ')
        const where = isPublished(asked.root) ? 'here and in the cloud' : 'on this computer'
        const what = `this deletes ${files}, and erases it from every save, ${where}: nothing brings it back`
        if (!(await agreed(what, yes))) return
        drawProgress('erasing')
        const erased = await obliterateFile(asked.root, paths)
        answer(erased, ({ stayedPieces }) =>
          stayedPieces ? `${files} is deleted, but not all of it could be erased` : `${files} is in no save any more`,
        )
        if ('warning' in erased) advise(erased.warning)
        adviseOn(erased, asked)
      }),
    )
}

/** A path that the project never had: what cannot be undone is not done on half of a mistyped line. */
async function firstUnknown(root: string, paths: string[]): Promise<string | undefined> {
  for (const path of paths) {
    if (existsSync(join(root, path))) continue
    const { entries } = await fileHistoryPage(root, path, { limit: 1, gone: true, merged: true })
    if (entries.length === 0) return path
  }
  return undefined
}

export function tidy(command: Command): void {
  command
    .argument('[project]')
    .option('--dry', 'only tell what would go')
    .addHelpText('after', '\nExample:\n  quarn tidy plans --dry')
    .action((project: string | undefined, { dry }: { dry?: true }) =>
      inProject([project], async asked => {
        drawProgress('the vault looks what no save needs')
        const tidied = await tidyProject(asked.root, { dry: dry === true, wait: true })
        answer(tidied, done => {
          if (done.off) return done.message ?? 'tidying is switched off for this project'
          if (done.status === 'running') return 'the vault is still at it'
          return done.dry ? wouldGo(done.report) : 'the vault keeps only what saves need'
        })
        adviseOn(tidied, asked)
      }),
    )
}

/** The vault's own report, whose fields this tool does not choose. */
function wouldGo(report: Record<string, unknown> = {}): string {
  const pieces = Array.isArray(report.found) ? report.found.length : 0
  if (pieces === 0) return 'nothing would go: the vault keeps only what saves need'
  return `${count(pieces, 'piece')} of files would go, which no save needs: \`quarn tidy\` deletes ${pieces === 1 ? 'it' : 'them'}`
}
