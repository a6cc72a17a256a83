/*
 * Holds the deeds that a random run draws from: they change the files of one shared copy, or call
 * the vault's own functions on its root. The deeds share one `Said`, whose counter keeps the
 * written texts apart and whose list keeps the ids of posts for a later check. Paths come from the
 * files that the copy has at that moment, so a deed fits whatever earlier ones left behind.
 */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { settleSuperposition } from '../../src/vault/copy/clashes/settle.ts'
import { SETTLE_CHOICES } from '../../src/vault/copy/clashes/settle-plan.ts'
import { syncNow } from '../../src/vault/copy/moves/pull.ts'
import { saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../../src/vault/copy/transfer/push-now.ts'
import { setProjectTags } from '../../src/vault/tags/put-tags.ts'
import { threadWrite } from '../../src/vault/team/thread-write.ts'
import { filesHere, pick } from '../random-copies/world.ts'
import type { SharedCopy } from '../support/shared-project.ts'

/** What the news are to tell of, beside what the vault itself remembers. */
export type Said = { random: () => number; lines: number; posts: string[] }
type Deed = (said: Said, copy: SharedCopy) => Promise<unknown> | unknown

const WORDS = ['draft', 'urgent', 'status:open', 'status:done', 'reviewed']

export const NEWS_DEEDS = {
  edit(said, copy) {
    // The name uses the counter before it goes up and the text after: at 4, the file may be
    // new-4.txt and its text ends in 5.
    const path = pick(said, [...filesOf(copy), `new-${said.lines}.txt`])
    copy.write(path, `${copy.name} ${++said.lines}\n`)
    return path
  },
  remove(said, copy) {
    const path = pick(said, filesOf(copy))
    rmSync(join(copy.root, path), { force: true })
    return path
  },
  move(said, copy) {
    const path = pick(said, filesOf(copy))
    const target = join(pick(said, ['', 'notes', 'moved']), basename(path))
    // Moving a.txt to '' names a.txt itself, which exists, so nothing is done; the same check
    // keeps a rename from replacing another file.
    if (!existsSync(join(copy.root, path)) || existsSync(join(copy.root, target))) return undefined
    mkdirSync(dirname(join(copy.root, target)), { recursive: true })
    renameSync(join(copy.root, path), join(copy.root, target))
    return `${path} -> ${target}`
  },
  async send(_, { root }) {
    return [await saveNow(root, 'a save', { all: true, yes: true }), await pushNow(root)]
  },
  pull: (_, { root }) => syncNow(root),
  settle: (said, { root }) => settleSuperposition(root, [], pick(said, SETTLE_CHOICES), { confirm: true }),
  tag(said, copy) {
    const paths = [pick(said, filesOf(copy)), pick(said, [...filesOf(copy), 'notes'])]
    return setProjectTags(copy.root, paths, [pick(said, WORDS)], [pick(said, WORDS)], { person: true })
  },
  async post(said, copy) {
    const target = pick(said, [{}, { project: true }, { path: pick(said, filesOf(copy)) }])
    const written = await threadWrite(copy.root, target, `${copy.name} says ${++said.lines}`, { person: true })
    // Only a post that was accepted is to be looked for in the news.
    if (written.ok) said.posts.push(written.id)
    return written
  },
} satisfies Record<string, Deed>

export type DeedName = keyof typeof NEWS_DEEDS

function filesOf(copy: SharedCopy): string[] {
  const own = [...filesHere(copy).keys()].filter(path => !path.startsWith('.'))
  // An empty list would leave `pick` nothing to choose. The a.txt named here need not exist, which
  // `remove` and `move` both bear.
  return own.length > 0 ? own : ['a.txt']
}
