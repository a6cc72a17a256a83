import type { PushAsked, PushJudgement } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { endedRuns } from '../state/runs.ts'
import { definitionsAt } from './definitions.ts'
import { changedFiles, matchedFiles } from './triggers.ts'

/**
 * What a project's required actions have to say of a push to main; undefined when they let it pass. They run on another
 * branch first, so a project's first save waits for none.
 */
export function judgeByActions(cloud: Cloud, push: PushAsked): PushJudgement | undefined {
  const { repository, branchName, before, head, behind } = push
  const saves = cloud.vault.repository(repository)
  if (!saves || branchName !== 'main' || before === undefined) return undefined
  const files = changedFiles(push.changes)
  const required = [head, ...(behind ? [before] : [])]
    .flatMap(save => definitionsAt(saves, save))
    .filter(({ required, on }) => required && matchedFiles(on.push, branchName, files))
  if (required.length === 0) return undefined
  // What the two sides come to together has passed nothing yet.
  if (behind) return { take: true, whenBehind: 'diverged' }
  const hasPassed = (action: string) =>
    endedRuns(cloud.state, repository, action)
      .filter(({ outcome }) => outcome === 'ok' || outcome === 'nothing')
      // A branch brought to main may end in a save of its own, with the same files.
      .some(({ save, made }) => [save, made].some(passed => passed && saves.changes(passed, head).length === 0))
  const missing = required.map(({ id }) => id).filter(id => !hasPassed(id))
  if (missing.length === 0) return undefined
  const list = `${missing.join(', ')} (save ${head})`
  return { take: false, message: `main takes a save only once its required actions have passed: ${list}.` }
}
