/*
 * Installs Claude-shaped groups into one of two files, chosen by placeOf at the time of the call.
 * Install writes to the chosen file alone, while remove and the check for presence go through
 * both.
 */
import { existsSync } from 'node:fs'
import { type HarnessContext, inHome } from '../../../install/agents/agent.ts'
import { type Harness, traitsOf } from '../harness.ts'
import { claudeSettingsInstall, claudeSettingsRemove, holdsMark } from './claude-shaped.ts'

const traits = traitsOf('factory')

/** Factory Droid reads its hooks from a file of their own when there is one, and else from its settings. */
export const factory: Harness = {
  ...traits,
  file: context => placeOf(context).file,
  present: context => existsSync(inHome(context, '.factory')),
  install: (context, target) => {
    const { file, key } = placeOf(context)
    return claudeSettingsInstall(file, context, target, { ...traits, key })
  },
  remove: (context, { mark }) => {
    // Both files are cleaned, because hooks.json may have appeared or gone since the install, and
    // placeOf would then point elsewhere.
    const outcomes = [hooksFile(context), settings(context)].map(({ file, key }) =>
      claudeSettingsRemove(file, mark, { ...traits, key }),
    )
    const first = (outcome: string) => outcomes.find(each => each.outcome === outcome)
    // One outcome has to speak for two files: a removal wins, then a skip, and else that of the
    // settings. So `kept` with `skipped` gives `skipped`.
    return first('removed') ?? first('skipped') ?? outcomes[1]!
  },
  installed: (context, { mark }) => [hooksFile(context), settings(context)].some(({ file }) => holdsMark(file, mark)),
}

type Place = { file: string; key: string }

function placeOf(context: HarnessContext): Place {
  const own = hooksFile(context)
  return existsSync(own.file) ? own : settings(context)
}

function hooksFile(context: HarnessContext): Place {
  return { file: inHome(context, '.factory', 'hooks.json'), key: '' }
}

function settings(context: HarnessContext): Place {
  return { file: inHome(context, '.factory', 'settings.json'), key: 'hooks' }
}
