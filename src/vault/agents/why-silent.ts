import { traitsById } from '../plovertack/harness.ts'
import type { HookStatusRow } from './hooks.ts'

/** Why an agent hears nothing of what others do although the hooks are on; nothing for one that they tell. */
export function whySilent({
  client,
  installed,
  switchedOff,
  programGone,
  approval,
}: HookStatusRow): string | undefined {
  if (!installed) return 'hears nothing yet: `quarn hooks on`'
  if (switchedOff) return 'hears nothing: its own settings switch all hooks off'
  if (programGone) return 'hears nothing, as what its hooks run is gone: `quarn hooks on` writes them anew'
  if (approval === 'pending') return `hears nothing until you trust the hooks: ${traitsById(client)?.toTrust}`
  return undefined
}
