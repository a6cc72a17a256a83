import { join } from 'node:path'
import { expect, test } from 'vitest'
import { AGENT_IDS, agentById } from './agent-config.ts'

test.each([
  ['codex', 'linux', { CODEX_HOME: '/x' }, '/x/config.toml', '/home/.codex'],
  ['claude-code', 'linux', { CLAUDE_CONFIG_DIR: '/x' }, '/x/.claude.json', '/x'],
  ['claude-code', 'linux', {}, '/home/.claude.json', '/home/.claude'],
  ['vscode', 'linux', { XDG_CONFIG_HOME: '/x' }, '/x/Code/User/mcp.json', '/x/Code/User'],
  ['zed', 'linux', { XDG_CONFIG_HOME: '/x' }, '/home/.config/zed/settings.json', '/home/.config/zed'],
  ['zed', 'win32', { APPDATA: '/x' }, '/x/Zed/settings.json', '/x/Zed'],
  ['goose', 'darwin', {}, '/home/.config/goose/config.yaml', '/home/.config/goose/config.yaml'],
  ['goose', 'win32', {}, '/home/AppData/Roaming/Block/goose/config/config.yaml', undefined],
  ['visual-studio', 'win32', {}, '/home/.mcp.json', '/home/AppData/Local/Microsoft/VisualStudio'],
])('%s on %s with %j has its servers in %s', (id, platform, env, file, detected) => {
  const agent = agentById(id, { home: '/home', platform, env })!
  expect(agent.globalConfigPath).toBe(join(file))
  expect(agent.detectPaths).toEqual([join(detected ?? file)])
})

test('the agents stand in their order', () => {
  expect(AGENT_IDS).toHaveLength(19)
  expect([AGENT_IDS[0], AGENT_IDS[18]]).toEqual(['claude-code', 'continue'])
})
