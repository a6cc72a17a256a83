import { CHANGING_COMMANDS } from './changing-commands.ts'
import { runChanging } from './run-changing.ts'

await runChanging(CHANGING_COMMANDS)
