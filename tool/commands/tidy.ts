import type { Command } from 'commander'
import { tidyProject } from '../../src/vault/index.ts'
import { adviseOn, answer, count } from '../answer.ts'
import { drawProgress } from '../progress.ts'
import { inProject } from '../project-named.ts'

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
