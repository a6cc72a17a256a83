import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type HarnessContext, homeOr, inHome } from '../../../install/agents/agent.ts'
import { readText, writeAtomic } from '../agent-file.ts'
import { type Harness, holds, markName, markOf, outcomeOf, traitsOf } from '../harness.ts'
import { ownFileRemove } from '../own-file.ts'
import { pluginSource } from './plugin-source.ts'

export const opencode = pluginHarness(
  'opencode',
  context => homeOr(context, 'OPENCODE_CONFIG_DIR', '.config', 'opencode'),
  'plugins',
)

export const kilo = pluginHarness('kilo', context => inHome(context, '.config', 'kilo'), 'plugin')

/** An agent that takes hooks only as a plugin, which is a file of ours. */
function pluginHarness(id: string, root: (context: HarnessContext) => string, folder: string): Harness {
  const traits = traitsOf(id)
  const file = (context: HarnessContext, mark: string) => join(root(context), folder, `${markName(mark)}.js`)
  return {
    ...traits,
    file,
    present: context => existsSync(root(context)),
    install: (context, target) => {
      const mark = markOf(target)
      const path = file(context, mark)
      const source = pluginSource(id, target)
      const old = readText(path)
      if (old === source) return outcomeOf(traits, path, 'kept', { mode: 'command' })
      if (old !== undefined && !holds(old, mark)) {
        return outcomeOf(traits, path, 'skipped', { note: `${path} exists and is not ours: left as it is` })
      }
      writeAtomic(path, source)
      return outcomeOf(traits, path, 'written', { mode: 'command' })
    },
    remove: (context, { mark }) => ownFileRemove(file(context, mark), { ...traits, mark }),
    installed: (context, { mark }) => holds(readText(file(context, mark)) ?? '', mark),
  }
}
