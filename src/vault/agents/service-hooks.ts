import { homedir } from 'node:os'
import { hooksInstall } from './hooks.ts'
import { isCalledWith } from './hooks-status.ts'
import { hooksState, saveHooksState } from './hooks-switch.ts'
import { hookAskCount } from './news-feed.ts'
import { hookRing } from './read-news.ts'
import { hookAnswer } from './told-to-agents.ts'

/** What the background service needs to answer agents' hooks. `cliScript` is the tool's script that runs it. */
export function serviceHooks(cliScript: string | null) {
  return {
    hookAsks: hookAskCount,
    port: () => hooksState().port,
    onPort: (port: number) => followPort(port, cliScript),
    hookKey: () => hooksState().key,
    hook: hookAnswer,
    rang: hookRing,
    presenceOn: () => !hooksState().off,
  }
}

/** Hooks that call this service must find it at its new port; those of another data folder's service are not ours. */
function followPort(port: number, cliScript: string | null): void {
  const state = { ...hooksState(), port }
  saveHooksState(state)
  if (!state.off && isCalledWith(homedir(), state.key)) hooksInstall(cliScript, { port })
}
