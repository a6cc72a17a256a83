/*
 * Starts `run` with only `status`; `void` marks the promise as not awaited here.
 */
import { startReading } from '../../src/vault/start-reading.ts'
import { status } from '../commands/status.ts'
import { run } from '../run.ts'

void run({ status }, startReading)
