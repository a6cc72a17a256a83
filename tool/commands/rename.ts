import type { Command } from 'commander'
import { renameProject } from '../../src/vault/index.ts'
import { givenName } from '../../src/vault/projects/project-names.ts'
import { answer, shown } from '../answer.ts'
import { inProjectButLast } from '../project-named.ts'

export function rename(command: Command): void {
  command
    .usage('[project] <name>')
    .argument('<words...>')
    .addHelpText('after', '\nExample:\n  quarn rename plans "Pump station"')
    .action((words: string[]) =>
      inProjectButLast(
        words,
        project => `what is it to be called? quarn rename ${project} <name>`,
        async ({ root, project }, name) => {
          answer(
            await renameProject(root, name),
            () => `${shown(project.name)} is called ${shown(givenName(name))} now`,
          )
        },
      ),
    )
}
