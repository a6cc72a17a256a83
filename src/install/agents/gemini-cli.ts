/*
 * Describes Gemini CLI, whose hooks and MCP servers both go into a `settings.json` in a `.gemini`
 * folder. Since Antigravity uses a folder of that name too, detection looks at what lies inside
 * it.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { type HarnessContext, inHome } from './agent.ts'
import { ANTIGRAVITY_FOLDERS } from './antigravity.ts'

/**
 * An unset or empty `GEMINI_CLI_HOME` falls back to the home folder.
 */
const geminiFolder = (context: HarnessContext) => join(context.env.GEMINI_CLI_HOME || context.home, '.gemini')

/** Whether a folder `.gemini` is not only there for Antigravity. */
function isGeminis(folder: string): boolean {
  try {
    const names = readdirSync(folder).map(name => name.toLowerCase())
    // An empty folder counts as Gemini's, and so does one with a single name outside the list.
    // Names are lowered first, so the list has to be in lower case.
    return !names.length || names.some(name => !ANTIGRAVITY_FOLDERS.includes(name))
  } catch {
    // A missing or unreadable folder ends here.
    return false
  }
}

export const geminiCli = {
  id: 'gemini-cli',
  name: 'Gemini CLI',
  runs: { signs: ['GEMINI_CLI'], models: ['GEMINI_MODEL'] },
  hooks: {
    docs: 'https://geminicli.com/docs/hooks',
    events: {
      SessionStart: 'start',
      BeforeAgent: 'prompt',
      AfterTool: 'tool',
      Notification: 'notify',
      AfterAgent: 'stop',
      SessionEnd: 'end',
      BeforeModel: 'model',
    },
    matchers: { AfterTool: 'write_file|replace|edit' },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'switch',
    windowsShell: 'powershell',
    verified: '2026-11-03, in Gemini CLI 0.72.0; to be checked: Windows',
  },
  hookFile: {
    dir: geminiFolder,
    fileName: 'settings.json',
    present: context => isGeminis(geminiFolder(context)),
    writer: { timeoutUnit: 'ms' },
  },
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.gemini', 'settings.json'),
      localConfigPath: '.gemini/settings.json',
      detectPaths: [inHome(context, '.gemini')].filter(isGeminis),
    }),
  },
} satisfies Agent
