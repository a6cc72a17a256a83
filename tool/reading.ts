import type { Command } from 'commander'
import { diff } from './commands/diff.ts'
import { list } from './commands/list.ts'
import { log } from './commands/log.ts'
import { show } from './commands/show.ts'
import { status } from './commands/status.ts'

/** The commands that only read. They are asked for all the time, so they are loaded without the rest of the vault. */
export const COMMANDS: Record<string, (command: Command) => void> = { diff, list, log, show, status }
