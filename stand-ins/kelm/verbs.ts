import type { Run } from './run.ts'

type Verb = (run: Run) => void | Promise<void>

/** Each verb is loaded when it is called: most runs are short, and start with what they need. */
const VERBS: Record<string, () => Promise<Verb>> = {
  branch: async () => (await import('./verbs/branch.ts')).branch,
  clone: async () => (await import('./verbs/clone.ts')).clone,
  commit: async () => (await import('./verbs/commit.ts')).commit,
  diff: async () => (await import('./verbs/diff.ts')).diff,
  dirty: async () => (await import('./verbs/stage.ts')).dirty,
  file: async () => (await import('./verbs/file.ts')).file,
  history: async () => (await import('./verbs/history.ts')).history,
  link: async () => (await import('./verbs/link.ts')).link,
  push: async () => (await import('./verbs/push.ts')).push,
  repository: async () => (await import('./verbs/repository.ts')).repository,
  reset: async () => (await import('./verbs/reset.ts')).reset,
  revision: async () => (await import('./verbs/revision.ts')).revision,
  stage: async () => (await import('./verbs/stage.ts')).stage,
  status: async () => (await import('./verbs/status.ts')).status,
  sync: async () => (await import('./verbs/sync.ts')).sync,
  unstage: async () => (await import('./verbs/unstage.ts')).unstage,
}

export function findVerb(name: string): Promise<Verb> | undefined {
  return Object.hasOwn(VERBS, name) ? VERBS[name]!() : undefined
}
