import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { type ClaudeWriter, claudeSettingsInstall, claudeSettingsRemove, holdsMark } from '../claude-settings.ts'
import type { Harness } from '../harness.ts'
import { appData, type HarnessContext, homeOr, inHome } from '../harness-context.ts'
import { traitsOf } from '../harness-traits.ts'
import { isObj, type JsonRecord, readJson } from '../json-file.ts'

/** An agent that keeps its hooks as Claude Code does. */
export type ClaudeShaped = {
  id: string
  dir(context: HarnessContext): string
  fileName: string
  /** Unless its folder's existence tells. */
  present?(context: HarnessContext): boolean
  writer?: ClaudeWriter
}

export function claudeShaped({ id, dir, fileName, present, writer }: ClaudeShaped): Harness {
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
export function hooksOff({ disableAllHooks, hooksConfig }: JsonRecord): boolean {
  return disableAllHooks === true || (isObj(hooksConfig) && hooksConfig.enabled === false)
}

/** On Windows these agents run a command in another shell unless it is named. */
const namedShell: ClaudeWriter['extra'] = (_event, context) =>
  context.platform === 'win32' ? { shell: 'powershell' } : {}

export const claudeCode = claudeShaped({
  id: 'claude-code',
  dir: context => homeOr(context, 'CLAUDE_CONFIG_DIR', '.claude'),
  fileName: 'settings.json',
  writer: { extra: namedShell },
})

export const devin = claudeShaped({
  id: 'devin',
  dir: context =>
    context.platform === 'win32' ? join(appData(context), 'devin') : inHome(context, '.config', 'devin'),
  fileName: 'config.json',
})

export const qwen = claudeShaped({
  id: 'qwen',
  dir: context => inHome(context, '.qwen'),
  fileName: 'settings.json',
  // Old ones read milliseconds, new ones seconds, but take what is 1,000 or more for milliseconds.
  writer: { extra: namedShell, timeoutUnit: 'ms' },
})

export const junie = claudeShaped({
  id: 'junie',
  dir: context => inHome(context, '.junie'),
  fileName: 'config.json',
})

export const trae = claudeShaped({
  id: 'trae',
  dir: context => inHome(context, '.trae'),
  fileName: 'hooks.json',
  writer: { top: { version: 1 } },
})

const geminiFolder = (context: HarnessContext) => join(context.env.GEMINI_CLI_HOME || context.home, '.gemini')

export const geminiCli = claudeShaped({
  id: 'gemini-cli',
  dir: geminiFolder,
  fileName: 'settings.json',
  // Antigravity keeps its files in the same folder.
  present: context => {
    try {
      const names = readdirSync(geminiFolder(context)).map(name => name.toLowerCase())
      return !names.length || names.some(name => !['antigravity', 'antigravity-cli', 'config'].includes(name))
    } catch {
      return false
    }
  },
  writer: { timeoutUnit: 'ms' },
})
