import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../base/json-of.ts'
import type { HookFile } from '../../../install/agents/agent.ts'
import type { HarnessContext } from '../../../install/agents/config-folders.ts'
import { claudeSettingsInstall, claudeSettingsRemove, holdsMark } from '../claude-settings.ts'
import type { Harness } from '../harness.ts'
import { traitsOf } from '../harness-traits.ts'
import { type JsonRecord, readJson } from '../json-file.ts'

/** An agent that keeps its hooks as Claude Code does. */
export function claudeShaped(id: string, { dir, fileName, present, writer }: HookFile): Harness {
  const traits = traitsOf(id)
  const file = (context: HarnessContext) => join(dir(context), fileName)
  return {
    ...traits,
    file,
    present: present ?? (context => existsSync(dir(context))),
    install: (context, target) => claudeSettingsInstall(file(context), context, target, { ...traits, ...writer }),
    remove: (context, { mark, urlMark }) =>
      claudeSettingsRemove(file(context), mark, { ...traits, ...writer, urlMark }),
    installed: (context, { mark, urlMark }) => holdsMark(file(context), mark, urlMark),
    switchedOff: context => {
      const read = readJson(file(context))
      return read.ok && hooksOff(read.json)
    },
  }
}

/** Claude Code has a switch of its own, and Gemini CLI a record of them. */
function hooksOff({ disableAllHooks, hooksConfig }: JsonRecord): boolean {
  return disableAllHooks === true || (isRecord(hooksConfig) && hooksConfig.enabled === false)
}
