import type { HarnessEvent, HarnessTraits, HookKind } from './harness.ts'

/** Every agent in the order in which operations visit them. */
export const HARNESS_TRAITS: readonly HarnessTraits[] = [
  {
    id: 'claude-code',
    name: 'Claude Code',
    docs: 'https://code.claude.com/docs/en/hooks',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
      PostModelSwitch: 'model',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude',
    model: 'start',
    windowsShell: 'powershell',
    http: true,
    verified: '2026-11-03, in Claude Code 2.1.358; to be checked: Windows',
  },
  {
    id: 'codex',
    name: 'Codex',
    docs: 'https://developers.openai.com/codex/hooks',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'every',
    windowsShell: 'cmd',
    // It ends every hook three seconds after its session ended.
    endMs: 2500,
    leavesUnsaid: true,
    verified: '2026-11-03, in Codex 0.177.4; to be checked: Windows',
  },
  {
    id: 'copilot',
    name: 'GitHub Copilot CLI',
    docs: 'https://docs.github.com/en/copilot/reference/hooks-configuration',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'tool', 'edit'],
    messages: false,
    answer: 'copilot',
    model: 'none',
    windowsShell: 'powershell',
    verified: '2026-11-03, in Copilot CLI 1.0.102; to be checked: Windows',
  },
  {
    id: 'cursor',
    name: 'Cursor',
    docs: 'https://cursor.com/docs/agent/hooks',
    events: events({
      sessionStart: 'start',
      beforeSubmitPrompt: 'prompt',
      postToolUse: 'tool',
      afterFileEdit: 'edit',
      stop: 'stop',
      sessionEnd: 'end',
    }),
    carries: ['start', 'tool'],
    messages: false,
    answer: 'cursor',
    model: 'every',
    windowsShell: 'powershell',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'antigravity',
    name: 'Antigravity',
    docs: 'https://antigravity.google/docs/hooks',
    events: events({ SessionStart: 'start', PreInvocation: 'prompt', PostToolUse: 'tool', Stop: 'stop' }),
    carries: ['start', 'prompt'],
    messages: false,
    answer: 'antigravity',
    model: 'every',
    windowsShell: 'cmd',
    leavesUnsaid: true,
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'gemini-cli',
    name: 'Gemini CLI',
    docs: 'https://geminicli.com/docs/hooks',
    events: events(
      {
        SessionStart: 'start',
        BeforeAgent: 'prompt',
        AfterTool: 'tool',
        Notification: 'notify',
        AfterAgent: 'stop',
        SessionEnd: 'end',
        BeforeModel: 'model',
      },
      { AfterTool: 'write_file|replace|edit' },
    ),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'switch',
    windowsShell: 'powershell',
    verified: '2026-11-03, in Gemini CLI 0.72.0; to be checked: Windows',
  },
  {
    id: 'opencode',
    name: 'OpenCode',
    docs: 'https://opencode.ai/docs/plugins',
    events: pluginEvents(),
    carries: ['prompt', 'tool'],
    messages: false,
    answer: 'stdout',
    model: 'every',
    windowsShell: 'split',
    leavesUnsaid: true,
    verified: '2026-11-03, in OpenCode 1.19.5; to be checked: Windows',
  },
  {
    id: 'hermes',
    name: 'Hermes Agent',
    docs: 'https://hermes-agent.nousresearch.com/docs/user-guide/features/hooks',
    events: events({
      on_session_start: 'start',
      pre_llm_call: 'prompt',
      post_tool_call: 'tool',
      post_llm_call: 'stop',
      on_session_end: 'end',
    }),
    carries: ['prompt'],
    messages: false,
    answer: 'hermes',
    model: 'every',
    windowsShell: 'split',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'devin',
    name: 'Devin',
    docs: 'https://docs.devin.ai/cli/hooks',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'win-any',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'qwen',
    name: 'Qwen Code',
    docs: 'https://qwenlm.github.io/qwen-code-docs/en/users/features/hooks',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'start',
    windowsShell: 'powershell',
    verified: '2026-11-03, in Qwen Code 0.24.4; to be checked: Windows',
  },
  {
    id: 'factory',
    name: 'Factory Droid',
    docs: 'https://docs.factory.ai/reference/hooks-reference',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'cmd',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'junie',
    name: 'JetBrains Junie',
    docs: 'https://junie.jetbrains.com/docs',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PreToolUse: 'tool',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['prompt', 'tool', 'edit'],
    messages: true,
    answer: 'claude-json',
    model: 'none',
    windowsShell: 'cmd',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'kiro',
    name: 'Kiro',
    docs: 'https://kiro.dev/docs/hooks',
    events: events({
      SessionStart: 'start',
      agentSpawn: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      PostFileSave: 'edit',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: ['start', 'prompt', 'tool', 'edit'],
    messages: false,
    answer: 'stdout',
    model: 'none',
    windowsShell: 'powershell',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'kilo',
    name: 'Kilo Code',
    docs: 'https://kilo.ai/docs',
    events: pluginEvents(),
    carries: ['prompt', 'tool'],
    messages: false,
    answer: 'stdout',
    model: 'every',
    windowsShell: 'split',
    leavesUnsaid: true,
    verified: '2026-11-03, in Kilo Code 7.7.9; to be checked: Windows',
  },
  {
    id: 'trae',
    name: 'Trae',
    docs: 'https://docs.trae.ai',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      Notification: 'notify',
      Stop: 'stop',
    }),
    carries: ['start', 'prompt'],
    messages: false,
    answer: 'stdout',
    model: 'none',
    windowsShell: 'powershell',
    leavesUnsaid: true,
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
  {
    id: 'goose',
    name: 'Goose',
    docs: 'https://block.github.io/goose/docs',
    events: events({
      SessionStart: 'start',
      UserPromptSubmit: 'prompt',
      PostToolUse: 'tool',
      AfterFileEdit: 'edit',
      Stop: 'stop',
      SessionEnd: 'end',
    }),
    carries: [],
    messages: false,
    answer: 'none',
    model: 'none',
    windowsShell: 'bash',
    verified: '2026-11-03, against the documentation; to be checked: the agent itself',
  },
]

/** What is known of an agent, if there is one of this id. */
export function traitsById(id: string): HarnessTraits | undefined {
  return HARNESS_TRAITS.find(traits => traits.id === id)
}

/** The same for an id that this library itself names. */
export function traitsOf(id: string): HarnessTraits {
  const traits = traitsById(id)
  if (!traits) throw new Error(`plovertack: no agent is called ${id}`)
  return traits
}

export function isHarnessId(id: string): boolean {
  return traitsById(id) !== undefined
}

/** The agent's event of this name, in any letter case. */
export function eventNamed(traits: HarnessTraits | undefined, name: string): HarnessEvent | undefined {
  return traits?.events.find(event => event.theirs.toLowerCase() === name.toLowerCase())
}

function events(kinds: Record<string, HookKind>, matchers: Record<string, string> = {}): HarnessEvent[] {
  return Object.entries(kinds).map(([theirs, ours]) => {
    const matcher = matchers[theirs]
    return matcher ? { theirs, ours, matcher } : { theirs, ours }
  })
}

function pluginEvents(): HarnessEvent[] {
  return events({
    'session.created': 'start',
    'chat.system': 'prompt',
    'tool.execute.after': 'tool',
    'file.edited': 'edit',
    'session.idle': 'stop',
    'session.deleted': 'end',
  })
}
