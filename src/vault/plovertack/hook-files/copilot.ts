/*
 * Gives each mark a file of its own in Copilot's hooks folder, with one handler per event. The
 * file name comes from the mark, so install and remove handle a whole file and needn't merge with
 * hooks of others.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type HarnessContext, homeOr } from '../../../install/agents/agent.ts'
import { readText } from '../agent-file.ts'
import { lineFor } from '../command-line.ts'
import { type Harness, type HarnessEvent, type HookTarget, holds, markName, markOf, traitsOf } from '../harness.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { ownFileInstall, ownFileRemove } from '../own-file.ts'

const traits = traitsOf('copilot')
const dir = (context: HarnessContext) => homeOr(context, 'COPILOT_HOME', '.copilot')
const file = (context: HarnessContext, mark: string) => join(dir(context), 'hooks', `${markName(mark)}.json`)

/** Copilot reads every file of its hooks folder, and each names a line for either kind of system. */
export const copilot: Harness = {
  ...traits,
  file,
  present: context => existsSync(dir(context)),
  install: (context, target) => {
    const hooks = Object.fromEntries(traits.events.map(event => [event.theirs, [handler(context, target, event)]]))
    const mark = markOf(target)
    // The mark must be the one that named the file, since remove finds the file by it again.
    return ownFileInstall(file(context, mark), { version: 1, hooks }, { ...traits, mark })
  },
  remove: (context, { mark }) => ownFileRemove(file(context, mark), { ...traits, mark }),
  installed: (context, { mark }) => holds(readText(file(context, mark)) ?? '', mark),
}

function handler(context: HarnessContext, target: HookTarget, event: HarnessEvent) {
  // The platform is overridden for each line, so both suit their system wherever the install runs:
  // on Windows the bash line is still built as for Linux.
  return {
    type: 'command',
    bash: lineFor(target, traits.id, event.theirs, { ...context, platform: 'linux' }, 'bash'),
    powershell: lineFor(target, traits.id, event.theirs, { ...context, platform: 'win32' }, 'powershell'),
    timeoutSec: timeoutFor(target, event),
  }
}
