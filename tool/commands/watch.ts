import type { Command } from 'commander'
import { waitMs } from '../../src/base/durations.ts'
import { watchProject } from '../../src/vault/index.ts'
import { answer, meanwhile, refuseCall, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'
import { NO_WAIT_TIME, whileWaiting } from './wait.ts'

export function watch(command: Command): void {
  command
    .argument('[project]')
    .option('--for <time>', 'end after this time, from a second to a day')
    .addHelpText('after', '\nExample:\n  quarn watch plans --for 1h')
    .action((named: string | undefined, { for: time, json }: { for?: string; json?: true }) =>
      inProject([named], async ({ root, project }) => {
        const forMs = time === undefined ? undefined : waitMs(time, 0)
        if (forMs === null) return refuseCall(NO_WAIT_TIME)
        if (json && forMs === undefined) return refuseCall('one JSON text has an end: say when, as with --for 5m')
        const watched = watchProject(root, meanwhile, forMs === undefined ? {} : { forMs })
        answer(
          await whileWaiting(`what is sent, said and tagged in ${shown(project.name)} shows here`, watched),
          () => [],
        )
      }),
    )
}
