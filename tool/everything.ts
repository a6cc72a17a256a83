import { CHANGING_COMMANDS } from './changing-commands.ts'
import { runChanging } from './run-changing.ts'

void runChanging(CHANGING_COMMANDS)
