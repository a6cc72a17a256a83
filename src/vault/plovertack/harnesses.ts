import { HOOKED_AGENTS } from '../../install/agents/agents.ts'
import type { Harness } from './harness.ts'
import { antigravity } from './harnesses/antigravity.ts'
import { claudeShaped } from './harnesses/claude-shaped.ts'
import { codex } from './harnesses/codex.ts'
import { copilot } from './harnesses/copilot.ts'
import { cursor } from './harnesses/cursor.ts'
import { factory } from './harnesses/factory.ts'
import { goose } from './harnesses/goose.ts'
import { hermes } from './harnesses/hermes.ts'
import { kiro } from './harnesses/kiro.ts'
import { kilo, opencode } from './harnesses/plugin-module.ts'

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
