import { forgetQuietTime } from '../copy/cycle/quiet-time.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { runtime } from '../turns/runtime.ts'

/** Drops what this process remembers of a project that leaves its folder, its repository or the list. */
export function forgetProjectCaches(path: string): void {
  forgetQuietTime(path)
  runtime.delete(path)
  forgetRepoId(path)
}
