import { velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { refreshChanges } from './changes.ts'
import { checkCloud, get, send } from './get-and-send.ts'
import { project } from './place.ts'
import { refreshProjects } from './projects.ts'
import { save } from './saving.ts'
import { refreshTime } from './time-line.ts'

/** Ends the merge that waits: by one side's files, or as if it had never begun. */
export const endMerge = action(async (how: 'mine' | 'theirs' | 'undo') => {
  const at = project.peek()!
  const ended = await (how === 'undo' ? velloran.vaultAbortMerge(at) : velloran.vaultResolve(at, how))
  // They were refused because it waited.
  if (ended.ok) for (const one of [save, get, send]) one.forget()
  await Promise.all([refreshProjects(), refreshChanges(), refreshTime(), checkCloud()])
  return ended
})
