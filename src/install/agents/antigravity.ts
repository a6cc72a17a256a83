import type { Agent } from './agent.ts'
import { filled, type HarnessContext, inHome, isRemote } from './agent.ts'

/** It keeps its files in these folders of Gemini CLI's. */
export const ANTIGRAVITY_FOLDERS = ['antigravity', 'antigravity-cli', 'config']

export function antigravityFolders(context: HarnessContext): string[] {
  return ANTIGRAVITY_FOLDERS.map(name => inHome(context, '.gemini', name))
}

export const antigravity = {
  id: 'antigravity',
  name: 'Antigravity',
  hooks: {
    docs: 'https://antigravity.google/docs/hooks',
    events: { SessionStart: 'start', PreInvocation: 'prompt', PostToolUse: 'tool', Stop: 'stop' },
    carries: ['start', 'prompt'],
    messages: false,
    answer: 'antigravity',
    model: 'every',
    windowsShell: 'cmd',
    leavesUnsaid: true,
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  mcp: {
    places: context => ({
      globalConfigPath: inHome(context, '.gemini', 'antigravity', 'mcp_config.json'),
      detectPaths: antigravityFolders(context),
    }),
    transformConfig: (_name, entry) =>
      isRemote(entry)
        ? { serverUrl: entry.url, ...filled('headers', entry.headers) }
        : { command: entry.command, args: entry.args ?? [], ...filled('env', entry.env) },
    general: ({ command, args, serverUrl, url, headers, env }) => ({
      command,
      args,
      url: serverUrl ?? url,
      headers,
      env,
    }),
  },
} satisfies Agent
