import { existsSync } from 'node:fs'
import { type HarnessContext, inHome } from '../../../install/agents/agent.ts'
import { readText } from '../agent-file.ts'
import { lineFor } from '../command-line.ts'
import { type Harness, holds, markName, markOf, traitsOf } from '../harness.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { ownFileInstall, ownFileRemove } from '../own-file.ts'

const traits = traitsOf('kiro')
const file = (context: HarnessContext, mark: string) => inHome(context, '.kiro', 'hooks', `${markName(mark)}.json`)
/** Another name of the session's start, which would tell it twice. */
const UNHOOKED = 'agentSpawn'

/** Kiro reads every file of its hooks folder. */
export const kiro: Harness = {
  ...traits,
  file,
  present: context => existsSync(inHome(context, '.kiro')),
  install: (context, target) => {
    const mark = markOf(target)
    const hooks = traits.events
      .filter(event => event.theirs !== UNHOOKED)
      .map(event => ({
        name: `${markName(mark)}-${event.theirs}`,
        trigger: event.theirs,
        action: {
          type: 'command',
          command: lineFor(target, traits.id, event.theirs, context, traits.windowsShell),
        },
        timeout: timeoutFor(target, event),
      }))
    return ownFileInstall(file(context, mark), { version: 'v1', hooks }, { ...traits, mark })
  },
  remove: (context, { mark }) => ownFileRemove(file(context, mark), { ...traits, mark }),
  installed: (context, { mark }) => holds(readText(file(context, mark)) ?? '', mark),
}
