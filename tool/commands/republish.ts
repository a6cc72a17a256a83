import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { republishFresh } from '../../src/vault/index.ts'
import { projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { advise, adviseOn, answer, refuse, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { inProject } from '../project-named.ts'
import { intentOf, type Placing } from './push.ts'

type Options = Placing & { fresh?: true; yes?: true }

export function republish(command: Command): void {
  command
    .argument('[project]')
    .option('-y, --yes', 'without being asked')
    .option('--fresh', 'also without what could be had again: its deleted cloud copy, or files that are not here')
    .option('--region <code>', 'where it is kept from now on')
    .option('--team <team>', 'the team it goes to')
    .option('--public', 'anyone with the link may open it')
    .addHelpText('after', '\nExample:\n  quarn republish plans --yes --region weur')
    .action((project: string | undefined, options: Options) =>
      inProject([project], async asked => {
        const { root, project: record } = asked
        const intent = await intentOf(options)
        if (typeof intent === 'string') return refuse(intent)
        const what = `this makes ${shown(record.name)} a new project in the cloud, with a new history; the one so far is set aside on this computer`
        if (!(await agreed(what, options.yes))) return
        const done = await republishFresh(root, { ...intent, fresh: options.fresh === true })
        // One of several copies has a name of its own now.
        const { name } = projectOf(projectsNow(), root) ?? record
        answer(done, ({ url, archivedHistory, notLinked }) => [
          `${shown(name)} is in the cloud again: ${url}`,
          archivedHistory ? `its history so far is in ${shown(archivedHistory)}` : undefined,
          notLinked &&
            `it has no subproject any more at ${notLinked.map(shown).join(', ')}: you can't open what was there`,
        ])
        adviseOn(done, asked)
        // The next try would set aside only what this one has begun, and name that.
        if (!done.ok && done.archivedHistory) {
          advise([
            `its history so far is in ${shown(done.archivedHistory)}; what it has now goes to the cloud with`,
            `  quarn push ${shellWord(name)}`,
          ])
        }
      }),
    )
}
