import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Agent } from './agent.ts'
import { type HarnessContext, inHome } from './harness-context.ts'

const geminiFolder = (context: HarnessContext) => join(context.env.GEMINI_CLI_HOME || context.home, '.gemini')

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
  },
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.gemini', 'settings.json'),
      localConfigPath: '.gemini/settings.json',
      detectPaths: [inHome(context, '.gemini')],
    }),
  },
} satisfies Agent
