import { resolve } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { forgetWalk } from '../never-share/local-walk.ts'

const TREE_SETTLE_MS = 400

/** Whether a project changed in its folder here, or what the cloud has of it. */
type ChangedIn = 'folder' | 'cloud'

const treeWatchers = eventList<[root: string, changedIn: ChangedIn]>()
const treeSettle = new Map<string, NodeJS.Timeout>()

export function onTreeChanged(watcher: (root: string, changedIn: ChangedIn) => void): () => void {
  return treeWatchers.on(watcher)
}

/** A project's files changed. Watchers hear of it once it has been quiet for 400 ms. */
export function tellTreeChanged(root: string): void {
  forgetWalk(resolve(root))
  const waiting = treeSettle.get(root)
  if (waiting) {
    // There may be thousands of changes in a moment.
    waiting.refresh()
    return
  }
  const timer = setTimeout(() => {
    treeSettle.delete(root)
    treeWatchers.tell(root, 'folder')
  }, TREE_SETTLE_MS)
  timer.unref()
  treeSettle.set(root, timer)
}

/** News from the vault, told at once. An empty root concerns every project. */
export function tellLiveChanged(root: string): void {
  treeWatchers.tell(root, 'cloud')
}

export function resetForTests(): void {
  treeWatchers.clear()
  for (const timer of treeSettle.values()) clearTimeout(timer)
  treeSettle.clear()
}
