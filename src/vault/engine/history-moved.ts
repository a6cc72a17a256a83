import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { tellMoved } from '../service-calls/tell-moved.ts'
import { forgetHistory } from './copy-memos.ts'
import { movesHistory, type Verb, verbOf } from './verbs.ts'

const movedByService = eventList<[copy: string, what: string]>()

/** Told in the background service of each copy that it moved itself. */
export const onMovedByService = movedByService.on

/** Drops what is remembered of a copy when a run can move its history; a switch leaves the list of branches as it was. */
export function forgetMovedBy(root: string, run: Verb): void {
  if (movesHistory(run)) forgetHistory(root, run.verb === 'branch' && run.sub === 'switch')
}

/** Forgets what is remembered of a copy's history after a run that moved it, and tells the other processes. */
export async function announceMoved(root: string, args: readonly string[]): Promise<void> {
  const run = verbOf(args)
  if (run.verb === 'clone' || !movesHistory(run)) return
  forgetMovedBy(root, run)
  await tellOthers(root, run.verb === 'branch' ? `branch ${run.sub}`.trim() : run.verb)
}

/** Tells the other processes which command was carried out on a copy. */
export async function tellOthers(root: string, what: string): Promise<void> {
  if (isServiceProcess()) {
    movedByService.tell(resolve(root), what)
    return
  }
  try {
    await tellMoved({ path: resolve(root), what })
  } catch {}
}
