import { projectForgotten } from './project-events.ts'
import { forgetRepoId } from './repo-id.ts'
import { runtime } from './runtime.ts'

/** Drops what this process remembers of a project that leaves its folder, its repository or the list. */
export function forgetProjectCaches(path: string): void {
  projectForgotten.tell(path)
  runtime.delete(path)
  forgetRepoId(path)
}
