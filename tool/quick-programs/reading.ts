// What people and scripts ask for all the time, without the parts of the vault that change projects.
import { join } from 'node:path'
import { startReading } from '../../src/vault/start-reading.ts'
import { setTakeUpHere } from '../../src/vault/turns/left-behind.ts'
import type { ReadingName } from '../command-list.ts'
import { diff } from '../commands/diff.ts'
import { list } from '../commands/list.ts'
import { log } from '../commands/log.ts'
import { show } from '../commands/show.ts'
import { status } from '../commands/status.ts'
import type { Commands } from '../run.ts'
import { run } from '../run.ts'
import type * as TakeUp from './take-up.ts'

setTakeUpHere(root => {
  const { takeUp }: typeof TakeUp = require(join(__dirname, 'take-up.cjs'))
  return takeUp(root)
})
void run({ diff, list, log, show, status } satisfies Record<ReadingName, Commands[string]>, startReading)
