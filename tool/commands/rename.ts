import type { Command } from 'commander'
import { renameProject } from '../../src/vault/index.ts'
import { givenName } from '../../src/vault/projects/project-names.ts'
import { answer, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'

export function rename(command: Command): void {
  command
    .usage('[project] <name>')
    .argument('<words...>')
    .addHelpText('after', '\nExample:\n  quarn rename plans "Pump station"')
    .action((words: string[]) =>
      inProject(words.slice(0, -1), async ({ root, project }) => {
        const name = words.at(-1)!
        answer(await renameProject(root, name), () => `${shown(project.name)} is called ${shown(givenName(name))} now`)
      }),
    )
}
