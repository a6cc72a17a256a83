import type { Agent } from './agent.ts'
import { filled, inHome, isRemote } from './agent.ts'

export const copilot = {
  id: 'copilot',
  name: 'GitHub Copilot CLI',
  runs: { signs: ['COPILOT_CLI'], session: 'COPILOT_AGENT_SESSION_ID' },
  hooks: {
    docs: 'https://docs.github.com/en/copilot/reference/hooks-configuration',
    events: {
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    },
    carries: ['start', 'tool', 'edit'],
    messages: false,
    answer: 'copilot',
    model: 'none',
    windowsShell: 'powershell',
    verified: '2026-11-03, in Copilot CLI 1.0.102; to be checked: Windows',
  },
  mcp: {
    id: 'github-copilot-cli',
    places: context => ({
      globalConfigPath: inHome(context, '.copilot', 'mcp-config.json'),
      localConfigPath: '.vscode/mcp.json',
      detectPaths: [inHome(context, '.copilot')],
    }),
    localConfigKey: 'servers',
    transformConfig: (_name, entry, inProject) => {
      if (inProject) return entry
      return isRemote(entry)
        ? { type: entry.type ?? 'http', url: entry.url, tools: ['*'], ...filled('headers', entry.headers) }
        : {
            type: 'stdio',
            command: entry.command,
            args: entry.args ?? [],
            tools: ['*'],
            ...filled('env', entry.env),
          }
    },
  },
} satisfies Agent
