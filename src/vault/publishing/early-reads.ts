import { eventList } from '../../base/event-list.ts'
import { pathKey } from '../../install/path-key.ts'
import { askBranchesEarly, branchesAsked } from '../history/branches-asked.ts'

/** A copy is on its way: who reads the vault for a new copy can ask beside its clone. */
export const copyComing = eventList<[copy: string, repository: string]>()
/** A copy that was announced does not come. */
export const copyFailed = eventList<[copy: string]>()

export function copyOnItsWay(copy: string, repository: string): void {
  askBranchesEarly(copy, repository)
  copyComing.tell(copy, repository)
}

export function copyNotComing(copy: string): void {
  branchesAsked.delete(pathKey(copy))
  copyFailed.tell(copy)
}
