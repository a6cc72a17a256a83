import type { Harness } from './harness.ts'
import { antigravity } from './harnesses/antigravity.ts'
import { claudeCode, devin, geminiCli, junie, qwen, trae } from './harnesses/claude-shaped.ts'
import { codex } from './harnesses/codex.ts'
import { copilot } from './harnesses/copilot.ts'
import { cursor } from './harnesses/cursor.ts'
import { factory } from './harnesses/factory.ts'
import { goose } from './harnesses/goose.ts'
import { hermes } from './harnesses/hermes.ts'
import { kiro } from './harnesses/kiro.ts'
import { kilo, opencode } from './harnesses/plugin-module.ts'

/** Every agent that takes our hooks, in the order in which operations visit them. */
export const HARNESSES: readonly Harness[] = [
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

export function harnessById(id: string): Harness | undefined {
  return HARNESSES.find(harness => harness.id === id)
}
