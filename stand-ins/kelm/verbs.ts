import type { Run } from './run.ts'
import { branch } from './verbs/branch.ts'
import { clone } from './verbs/clone.ts'
import { commit } from './verbs/commit.ts'
import { diff } from './verbs/diff.ts'
import { file } from './verbs/file.ts'
import { history } from './verbs/history.ts'
import { link } from './verbs/link.ts'
import { push } from './verbs/push.ts'
import { repository } from './verbs/repository.ts'
import { reset } from './verbs/reset.ts'
import { revision } from './verbs/revision.ts'
import { dirty, stage } from './verbs/stage.ts'
import { status } from './verbs/status.ts'
import { sync } from './verbs/sync.ts'
import { unstage } from './verbs/unstage.ts'

type Verb = (run: Run) => Promise<void>

/** The program stays one file that loads at once; what only some verbs need of the platform is loaded by those. */
const VERBS: Record<string, Verb> = {
  branch,
  clone,
  commit,
  diff,
  dirty,
  file,
  history,
  link,
  push,
  repository,
  reset,
  revision,
  stage,
  status,
  sync,
  unstage,
}

export function findVerb(name: string): Verb | undefined {
  return Object.hasOwn(VERBS, name) ? VERBS[name] : undefined
}
