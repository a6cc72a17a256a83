import { existsSync } from 'node:fs'
import type { Command } from 'commander'
import { removeProject } from '../../src/vault/index.ts'
import { answer, shown } from '../answer.ts'
import { inListedProject } from '../project-named.ts'

export function forget(command: Command): void {
  command
    .argument('[project]')
    .addHelpText('after', '\nExample:\n  quarn forget plans    `quarn init` takes it up again, with its history')
    .action((project: string | undefined) =>
      inListedProject([project], async ({ root, project: { name } }) => {
        answer(
          await removeProject(root),
          () =>
            `${shown(name)} is no project here any more${existsSync(root) ? `; ${shown(root)} stays as it is` : ''}`,
        )
      }),
    )
}
