import type { Agent } from './agent.ts'
import { antigravity } from './antigravity.ts'
import { claudeCode } from './claude-code.ts'
import { claudeDesktop } from './claude-desktop.ts'
import { cline } from './cline.ts'
import { clineCli } from './cline-cli.ts'
import { codex } from './codex.ts'
import { continueDev } from './continue.ts'
import { copilot } from './copilot.ts'
import { cursor } from './cursor.ts'
import { devin } from './devin.ts'
import { factory } from './factory.ts'
import { geminiCli } from './gemini-cli.ts'
import { goose } from './goose.ts'
import { hermes } from './hermes.ts'
import { junie } from './junie.ts'
import { kilo } from './kilo.ts'
import { kiro } from './kiro.ts'
import { mcporter } from './mcporter.ts'
import { openclaw } from './openclaw.ts'
import { opencode } from './opencode.ts'
import { qwen } from './qwen.ts'
import { rooCode } from './roo-code.ts'
import { trae } from './trae.ts'
import { visualStudio } from './visual-studio.ts'
import { vscode } from './vscode.ts'
import { windsurf } from './windsurf.ts'
import { zed } from './zed.ts'

type With<Part extends keyof Agent> = Agent & Required<Pick<Agent, Part>>

/** Every agent that takes our hooks, in the order in which operations visit them. */
export const HOOKED_AGENTS: readonly With<'hooks'>[] = [
  claudeCode,
  codex,
  copilot,
  cursor,
  antigravity,
  geminiCli,
  opencode,
  hermes,
  devin,
  qwen,
  factory,
  junie,
  kiro,
  kilo,
  trae,
  goose,
]

/** Every agent that takes MCP servers, in the order of all lists. */
export const MCP_AGENTS: readonly With<'mcp'>[] = [
  claudeCode,
  claudeDesktop,
  cursor,
  vscode,
  visualStudio,
  windsurf,
  codex,
  zed,
  cline,
  clineCli,
  geminiCli,
  antigravity,
  goose,
  copilot,
  openclaw,
  opencode,
  mcporter,
  rooCode,
  continueDev,
]

/** Those that show themselves to what they run. The first that does counts: Kilo Code also gives OpenCode's sign. */
export const RUNNING_AGENTS: readonly With<'runs'>[] = [
  claudeCode,
  geminiCli,
  codex,
  cursor,
  copilot,
  qwen,
  kilo,
  opencode,
]

/** What people call the agent that a save names: "Qwen Code" for `qwen`. One that has no record keeps its own word. */
export function agentCalled(id: string): string {
  return [...HOOKED_AGENTS, ...MCP_AGENTS].find(agent => agent.id === id)?.name ?? id
}
