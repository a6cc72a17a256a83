// How each agent is run for one turn without a person, with a model on this machine.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const PROMPT = 'Change the file.'
const NEW_TEXT = 'changed by the agent\n'

/**
 * `install` is what the registry has, `program` is looked for in its packages, and `folder` in the home folder makes the
 * agent count as installed. `calls` are what the model asks for, `setUp` writes what the agent needs besides the hooks,
 * `mcp` is its name among the agents that take MCP servers, and `news` are the events whose answers must reach the model.
 */
export const AGENTS = [
  {
    id: 'claude-code',
    mcp: 'claude-code',
    install: '@anthropic-ai/claude-code@2.1.358',
    program: `@anthropic-ai/claude-code-${process.platform}-${process.arch}/claude`,
    folder: '.claude',
    args: () => ['-p', PROMPT, '--permission-mode', 'acceptEdits', '--model', 'claude-sonnet-4-5'],
    env: port => ({
      ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
      ANTHROPIC_API_KEY: 'none',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      DISABLE_AUTOUPDATER: '1',
    }),
    calls: file => [
      { tool: 'Read', input: { file_path: file } },
      { tool: 'Write', input: { file_path: file, content: NEW_TEXT } },
    ],
    setUp() {},
    news: ['SessionStart', 'UserPromptSubmit', 'PostToolUse of a.txt'],
  },
  {
    id: 'codex',
    mcp: 'codex',
    install: '@openai/codex@0.177.4',
    program: '@openai/codex/bin/codex.js',
    folder: '.codex',
    args: () => ['exec', '--skip-git-repo-check', '--sandbox', 'danger-full-access', PROMPT],
    env: () => ({}),
    calls: file => [{ tool: 'apply_patch', input: patchOf(file) }],
    setUp(home, port) {
      writeFileSync(
        join(home, '.codex', 'config.toml'),
        `model = "gpt-5.5"
model_provider = "trial"

[model_providers.trial]
name = "trial"
base_url = "http://127.0.0.1:${port}/v1"
wire_api = "responses"
`,
      )
    },
    /** What "Trust all" in the agent's terminal writes. */
    trust(home, trustDigest) {
      const file = join(home, '.codex', 'hooks.json')
      for (const [event, groups] of Object.entries(JSON.parse(readFileSync(file, 'utf8')).hooks)) {
        const name = event.replace(/(?<=[a-z])(?=[A-Z])/g, '_').toLowerCase()
        const state = `\n[hooks.state."${file}:${name}:0:0"]\ntrusted_hash = "${trustDigest(event, groups[0].hooks[0])}"\n`
        appendFileSync(join(home, '.codex', 'config.toml'), state)
      }
    },
    news: ['SessionStart', 'UserPromptSubmit', 'PostToolUse of a.txt'],
  },
  {
    id: 'opencode',
    mcp: 'opencode',
    install: 'opencode-ai@1.19.5',
    program: `opencode-${process.platform}-${process.arch}/bin/opencode`,
    folder: '.config/opencode',
    args: () => ['run', '--model', 'trial/gpt-5', PROMPT],
    // It fetches a package of its own before it loads any plugin, and waits over a minute for it without a network.
    env: () => ({ OPENCODE_DISABLE_AUTOUPDATE: '1', OPENCODE_DISABLE_MODELS_FETCH: '1', HTTPS_PROXY: '' }),
    calls: file => [{ tool: 'apply_patch', input: { patchText: patchOf(file) } }],
    setUp: (home, port) => writeFileSync(join(home, '.config', 'opencode', 'opencode.json'), providerOf(port, 'gpt-5')),
    news: ['chat.system', 'tool.execute.after of a.txt'],
  },
  {
    id: 'kilo',
    install: `@kilocode/cli-${process.platform}-${process.arch}@7.7.9`,
    program: `@kilocode/cli-${process.platform}-${process.arch}/bin/kilo`,
    folder: '.config/kilo',
    args: () => ['run', '--auto', '--model', 'trial/trial', PROMPT],
    env: () => ({ KILO_DISABLE_AUTOUPDATE: '1', KILO_DISABLE_MODELS_FETCH: '1', HTTPS_PROXY: '' }),
    calls: file => [
      { tool: 'read', input: { filePath: file } },
      { tool: 'write', input: { filePath: file, content: NEW_TEXT } },
    ],
    setUp: (home, port) => writeFileSync(join(home, '.config', 'kilo', 'kilo.json'), providerOf(port, 'trial')),
    news: ['chat.system', 'tool.execute.after of a.txt'],
  },
  {
    id: 'qwen',
    // The last one for Node.js 20.
    install: '@qwen-code/qwen-code@0.15.10',
    program: '@qwen-code/qwen-code/cli.js',
    folder: '.qwen',
    args: () => ['--auth-type', 'openai', '--approval-mode', 'yolo', '--prompt', PROMPT],
    env: port => ({
      OPENAI_BASE_URL: `http://127.0.0.1:${port}/v1`,
      OPENAI_API_KEY: 'none',
      OPENAI_MODEL: 'trial',
      HTTPS_PROXY: '',
    }),
    calls: file => [
      { tool: 'read_file', input: { file_path: file, absolute_path: file } },
      { tool: 'write_file', input: { file_path: file, content: NEW_TEXT } },
    ],
    setUp() {},
    // It has no start of a session without a terminal.
    news: ['UserPromptSubmit', 'PostToolUse of a.txt'],
  },
  {
    id: 'gemini-cli',
    mcp: 'gemini-cli',
    install: '@google/gemini-cli@0.72.0',
    program: '@google/gemini-cli/bundle/gemini.js',
    folder: '.gemini',
    args: () => ['--approval-mode', 'yolo', '--skip-trust', '--prompt', PROMPT],
    env: port => ({ GOOGLE_GEMINI_BASE_URL: `http://127.0.0.1:${port}`, GEMINI_API_KEY: 'none', HTTPS_PROXY: '' }),
    calls: file => [
      { tool: 'read_file', input: { file_path: file } },
      { tool: 'write_file', input: { file_path: file, content: NEW_TEXT } },
    ],
    setUp(home) {
      const settings = { security: { auth: { selectedType: 'gemini-api-key' } } }
      writeFileSync(join(home, '.gemini', 'settings.json'), JSON.stringify(settings))
    },
    news: ['SessionStart', 'BeforeAgent', 'AfterTool of a.txt'],
  },
  {
    id: 'copilot',
    mcp: 'github-copilot-cli',
    install: '@github/copilot@1.0.102',
    program: `@github/copilot-${process.platform}-${process.arch}/copilot`,
    folder: '.copilot',
    args: () => ['--allow-all-tools', '--allow-all-paths', '--prompt', PROMPT],
    env: port => ({
      COPILOT_PROVIDER_BASE_URL: `http://127.0.0.1:${port}/v1`,
      COPILOT_PROVIDER_TYPE: 'openai',
      COPILOT_PROVIDER_API_KEY: 'none',
      COPILOT_MODEL: 'gpt-5.5',
      COPILOT_OFFLINE: 'true',
    }),
    calls: file => [{ tool: 'apply_patch', input: patchOf(file) }],
    setUp() {},
    news: ['SessionStart', 'PostToolUse of a.txt'],
  },
]

function patchOf(file) {
  return `*** Begin Patch\n*** Update File: ${file}\n@@\n-old\n+${NEW_TEXT}*** End Patch\n`
}

/** The configuration of OpenCode and Kilo Code, which offer their tools by the model's name. */
function providerOf(port, model) {
  const provider = {
    npm: '@ai-sdk/openai-compatible',
    name: 'trial',
    options: { baseURL: `http://127.0.0.1:${port}/v1`, apiKey: 'none' },
    models: { [model]: { name: model } },
  }
  return JSON.stringify({ provider: { trial: provider }, permission: { '*': 'allow' } })
}
