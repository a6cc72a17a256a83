import { dirname, join } from 'node:path'
import { isFolder } from '../../base/files-and-folders.ts'
import { folderWatchChannels } from '../../channels/browsing.ts'
import type { Person } from '../../channels/person.ts'
import { watchTree } from '../../vault/watching/watch-tree.ts'

const WATCH_QUIET_MS = 250
const WATCH_MAX_DIRS = 500
/** Linux has only so many watches for all of a person's programs, and projects need theirs. */
const MOST_WATCHES = 5000
const WATCH_SKIP = new Set(
  '.git .hg .svn .quarn node_modules .next dist build zig-out .zig-cache __pycache__ .venv target'.split(' '),
)

const open = new Map<number, () => void>()
let dirWatchSeq = 0

/** Tells in which folders below this one something changed, in batches, until the page stops it or is gone. */
export function watchDir(folder: string | undefined, person: Pick<Person, 'tell' | 'whenGone'>): number | null {
  if (!folder || !isFolder(folder)) return null
  const id = ++dirWatchSeq
  const changed = new Set<string>()
  let timer: NodeJS.Timeout | undefined

  const tellBatch = () => {
    timer = undefined
    person.tell(folderWatchChannels.changed, { id, dirs: [...changed].slice(0, WATCH_MAX_DIRS) })
    changed.clear()
  }
  const heard = (path?: string) => {
    changed.add(path === undefined ? folder : dirname(join(folder, path)))
    timer ??= setTimeout(tellBatch, WATCH_QUIET_MS)
  }
  const isSkipped = (name: string) => WATCH_SKIP.has(name.toLowerCase())
  const watch = watchTree(folder, isSkipped, heard, process.platform, MOST_WATCHES)
  const forgetPage = person.whenGone(() => unwatchDir(id))
  open.set(id, () => {
    forgetPage()
    clearTimeout(timer)
    watch.close()
  })
  return id
}

export function unwatchDir(id: unknown): void {
  open.get(id as number)?.()
  open.delete(id as number)
}
