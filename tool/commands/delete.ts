import type { Command } from 'commander'
import { dayOf } from '../../src/vault/cloud/cloud-words.ts'
import { shellWord } from '../../src/vault/cloud/shell-word.ts'
import { deleteFromVault, uninstallLocal } from '../../src/vault/index.ts'
import { agreed } from '../agreed.ts'
import { answer, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'
import { adviseOn } from '../refusal-advice.ts'

type Options = { local?: true; yes?: true }

export function deleteProject(command: Command): void {
  command
    .argument('[project]')
    .option('--local', "this computer's copy instead; the cloud keeps its own")
    .option('-y, --yes', 'without being asked; with --local also when work would be lost')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn delete plans            its cloud copy\n  quarn delete plans --local    the copy here, if the cloud holds all of it',
    )
    .action((project: string | undefined, { local, yes }: Options) =>
      inProject(project === undefined ? [] : [project], async asked => {
        const { root, project: record } = asked
        if (local) {
          answer(await uninstallLocal(root, yes), ({ cloudName }) => [
            `${shown(root)} is deleted`,
            cloudName ? `\`quarn clone ${shellWord(cloudName)}\` brings it back` : undefined,
          ])
          return
        }
        if (!(await agreed(`the cloud copy of ${shown(record.name)} is deleted for everybody; yours here stays`, yes)))
          return
        const deleted = await deleteFromVault(root)
        answer(deleted, done => {
          const until = 'restoreUntil' in done && done.restoreUntil
          const back = until
            ? ` (\`quarn restore ${shellWord(record.name)}\` brings it back until ${dayOf(until)})`
            : ''
          return `the cloud copy of ${shown(record.name)} is deleted${back}`
        })
        adviseOn(deleted, asked)
      }),
    )
}
