import { HOOKED_AGENTS } from '../../install/agents/agents.ts'
import type { Harness } from './harness.ts'
import { antigravity } from './hook-files/antigravity.ts'
import { claudeShaped } from './hook-files/claude-shaped.ts'
import { codex } from './hook-files/codex.ts'
import { copilot } from './hook-files/copilot.ts'
import { cursor } from './hook-files/cursor.ts'
import { factory } from './hook-files/factory.ts'
import { goose } from './hook-files/goose.ts'
import { hermes } from './hook-files/hermes.ts'
import { kiro } from './hook-files/kiro.ts'
import { kilo, opencode } from './hook-files/plugin-module.ts'

/** Those whose hooks have a form of their own. */
const OWN_FORMS = [codex, copilot, cursor, antigravity, opencode, hermes, factory, kiro, kilo, goose]

/** Every agent that takes our hooks, in the order in which operations visit them. */
export const HARNESSES: readonly Harness[] = HOOKED_AGENTS.flatMap(({ id, hookFile }) => {
  const own = OWN_FORMS.find(harness => harness.id === id)
  return own ?? (hookFile ? claudeShaped(id, hookFile) : [])
})

export function harnessById(id: string): Harness | undefined {
  return HARNESSES.find(harness => harness.id === id)
}
