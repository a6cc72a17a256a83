/*
 * Hands `run` a table whose only command is `diff`, as soon as it loads.
 */
import { startReading } from '../../src/vault/start-reading.ts'
import { diff } from '../commands/diff.ts'
import { run } from '../run.ts'

void run({ diff }, startReading)
