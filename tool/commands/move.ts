import { resolve } from 'node:path'
import type { Command } from 'commander'
import { relocateProject } from '../../src/vault/index.ts'
import { advise, answer, shown } from '../answer.ts'
import { inProjectButLast } from '../project-named.ts'

export function move(command: Command): void {
  command
    .usage('[project] <folder>')
    .argument('<words...>')
    .addHelpText('after', '\nExample:\n  quarn move plans /data/plans')
    .action((words: string[]) =>
      inProjectButLast(
        words,
        project => `where is it to go? quarn move ${project} <folder>`,
        async ({ root }, folder) => {
          const moved = await relocateProject(root, resolve(folder))
          answer(moved, ({ path }) => `it is in ${shown(path)} now`)
          if (moved.ok && moved.leftover) advise(`${shown(moved.leftover)} could not be deleted`)
          if (!moved.ok) advise((moved.blockers ?? []).map(blocker => `  ${shown(blocker)}`))
        },
      ),
    )
}
