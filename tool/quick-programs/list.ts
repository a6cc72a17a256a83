/*
 * Loading this calls `run` at once, with `list` as the only command.
 */
import { startReading } from '../../src/vault/start-reading.ts'
import { list } from '../commands/list.ts'
import { run } from '../run.ts'

void run({ list }, startReading)
