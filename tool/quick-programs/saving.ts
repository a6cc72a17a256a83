// What people and scripts change projects with all the time, without the rest that `everything.ts` would load.
import type { SavingName } from '../command-list.ts'
import { add, unstage } from '../commands/add.ts'
import { commit } from '../commands/commit.ts'
import type { Commands } from '../run.ts'
import { runChanging } from '../run-changing.ts'

void runChanging({ add, commit, unstage } satisfies Record<SavingName, Commands[string]>)
