/*
 * Gives `run` the `log` command alone, with `startReading` passed uncalled.
 */
import { startReading } from '../../src/vault/start-reading.ts'
import { log } from '../commands/log.ts'
import { run } from '../run.ts'

void run({ log }, startReading)
