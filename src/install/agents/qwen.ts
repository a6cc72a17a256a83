/*
 * Describes Qwen Code: its hook events in general kinds, the variables by which a run and its
 * session are known, and its hook file. The writer names PowerShell as the shell on Windows
 * through `namedShell`, and adds nothing to a hook on other platforms.
 */
import type { Agent } from './agent.ts'
import { inHome, namedShell } from './agent.ts'

export const qwen = {
  id: 'qwen',
  name: 'Qwen Code',
  runs: { signs: ['QWEN_CODE'], session: 'QWEN_CODE_SESSION_ID' },
  hooks: {
    docs: 'https://qwenlm.github.io/qwen-code-docs/en/users/features/hooks',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'start',
    windowsShell: 'powershell',
    leavesUnsaid: true,
    verified: '2026-11-03, in Qwen Code 0.24.4; to be checked: Windows',
  },
  hookFile: {
    dir: context => inHome(context, '.qwen'),
    fileName: 'settings.json',
    // Old ones read milliseconds, new ones seconds, but take what is 1,000 or more for milliseconds.
    writer: { extra: namedShell, timeoutUnit: 'ms' },
  },
} satisfies Agent
