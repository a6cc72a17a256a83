import type { Command } from 'commander'
import { disconnectFromCloud } from '../../src/vault/index.ts'
import { answer, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'

export function disconnect(command: Command): void {
  command
    .argument('[project]')
    .addHelpText('after', '\nExample:\n  quarn disconnect plans    keeps it here, with its history')
    .action((project: string | undefined) =>
      inProject([project], async ({ root, project: { name } }) => {
        answer(await disconnectFromCloud(root), ({ wasPublished, cloudDeleted }) => {
          if (!wasPublished && !cloudDeleted) return `${shown(name)} was on this computer only`
          return `${shown(name)} is a local project now${cloudDeleted ? '' : '; its cloud copy stays where it is'}`
        })
      }),
    )
}
