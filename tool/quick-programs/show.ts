/*
 * Calls `run` for `show` alone on loading, and exports nothing.
 */
import { startReading } from '../../src/vault/start-reading.ts'
import { show } from '../commands/show.ts'
import { run } from '../run.ts'

void run({ show }, startReading)
