import { resolve } from 'node:path'
import type { Command } from 'commander'
import { relocateProject } from '../../src/vault/index.ts'
import { advise, answer, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'

export function move(command: Command): void {
  command
    .usage('[project] <folder>')
    .argument('<words...>')
    .addHelpText('after', '\nExample:\n  quarn move plans /data/plans')
    .action((words: string[]) =>
      inProject(words.slice(0, -1), async ({ root }) => {
        const moved = await relocateProject(root, resolve(words.at(-1)!))
        answer(moved, ({ path }) => `it is in ${shown(path)} now`)
        if (moved.ok && moved.leftover) advise(`${shown(moved.leftover)} could not be deleted`)
        if (!moved.ok) advise((moved.blockers ?? []).map(blocker => `  ${shown(blocker)}`))
      }),
    )
}
