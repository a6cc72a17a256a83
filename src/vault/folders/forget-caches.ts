import { forgetQuietTime } from '../copy/saves/quiet-time.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { forgetHistoryCache } from '../history/history-cache.ts'
import { forgetRepoId } from '../projects/repo-id.ts'
import { forgetCopy } from '../tags/tag-copy.ts'
import { renewRuntime, runtime } from '../turns/runtime.ts'

/** Drops what this process remembers of a project that leaves the list, or its cloud copy. */
export function forgetProjectCaches(root: string): void {
  forgetCopy(root)
  forgetHistory(root)
  forgetHistoryCache(root)
  forgetQuietTime(root)
  runtime.delete(root)
  forgetRepoId(root)
}

/** Drops what this process remembers of a project that stays on the list, with another history or in another place. */
export function renewProjectCaches(root: string): void {
  forgetQuietTime(root)
  renewRuntime(root)
  forgetRepoId(root)
}
