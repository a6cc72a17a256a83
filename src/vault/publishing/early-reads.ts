import { pathKey } from '../../install/path-key.ts'
import { askBranchesEarly, branchesAsked } from '../history/branches/branches-asked.ts'
import { askTagsEarly, dropEarlyTags } from '../tags/early-tags.ts'
import { askBatchEarly, dropEarlyBatch } from '../team/board-batch.ts'

/** A copy is on its way: what it reads of the vault first is asked beside its clone. */
export function copyOnItsWay(root: string, repository: string): void {
  askBranchesEarly(root, repository)
  askBatchEarly(root, repository)
  void askTagsEarly(root, repository)
}

/** A copy that was announced does not come: nothing is to take the answers. */
export function copyNotComing(root: string): void {
  branchesAsked.delete(pathKey(root))
  dropEarlyBatch(root)
  dropEarlyTags(root)
}
