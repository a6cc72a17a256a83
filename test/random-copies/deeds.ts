import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isDiskFull, isFolder } from '../../src/base/files-and-folders.ts'
import { swapSuperposition } from '../../src/vault/copy/clashes/beside/swap.ts'
import { resolveConflict } from '../../src/vault/copy/clashes/resolve-conflict.ts'
import { settleSuperposition } from '../../src/vault/copy/clashes/settle.ts'
import { SETTLE_CHOICES } from '../../src/vault/copy/clashes/settle-choice.ts'
import { resolveThree } from '../../src/vault/copy/clashes/three-way-view.ts'
import { savedHashes } from '../../src/vault/copy/files/file-hashes.ts'
import { ignorePath } from '../../src/vault/copy/moves/ignore-path.ts'
import { syncNow } from '../../src/vault/copy/moves/pull.ts'
import { saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { stagePick } from '../../src/vault/copy/saves/commit/stage-blocks.ts'
import { commitPaths } from '../../src/vault/copy/saves/commit-paths.ts'
import { versionCycle } from '../../src/vault/copy/saves/one-save.ts'
import { pushNow } from '../../src/vault/copy/transfer/push-now.ts'
import { resetForTests as forgetFreeSpace } from '../../src/vault/engine/free-space.ts'
import { neverSharedTest } from '../../src/vault/never-share/is-never-shared.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { diffBlocks } from '../../src/vault/read-verbs.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { anyClash, MOVES } from './moves.ts'
import { command, editorAt, killed, quarn } from './other-programs.ts'
import { type Deed, everyFile, filesHere, linesIn, OWN, pick, SECRET, type World } from './world.ts'

/** The last one cannot be kept in two versions: where it clashes, a merge waits. */
const FILES = ['a.txt', 'Makefile', 'notes/c.md', 't: 1.md']
const FOLDERS = ['notes', 'moved', 'Notes']

const SAVING_AND_SENDING = {
  save: (_, copy) => saveNow(copy.root, 'a save'),
  push: (_, copy) => pushNow(copy.root),
  pull: (_, copy) => syncNow(copy.root),
  /** A file that everybody has becomes one's own. On branches that still share it, it would be in the way. */
  unshare: (world, copy) => (world.branches === 0 ? ignorePath(copy.root, pick(world, filesOf(copy))) : undefined),
  /** As the application does a while after the last change. */
  saveItself: (_, copy) => versionCycle(copy.root, null, 'checkpoint: 1 file'),
  saveSome: (world, copy) => commitPaths(copy.root, [pick(world, filesOf(copy))], 'some files'),
  /** One of a file's changes goes into the next save, the others wait. */
  async savePart(world, copy) {
    const listing = await diffBlocks(copy.root)
    const files = listing.files.filter(file => file.blocks.length > 1)
    if (files.length === 0) return undefined
    const { path, blocks } = pick(world, files)
    return [await stagePick(copy.root, { [path]: [pick(world, blocks).id] }), await saveNow(copy.root, 'a part')]
  },
} satisfies Record<string, Deed>

/** A file that is kept and sent in slices. Only a few of its lines are people's. */
const film = Array.from({ length: 4500 }, () => randomBytes(750).toString('base64'))

const CLASHES = {
  show(world, copy) {
    const path = anyClash(world, copy)
    const options = pick(world, [{}, {}, { to: 'kept' }, { beside: true, all: true }])
    return path && swapSuperposition(copy.root, path, options)
  },
  view(world, copy) {
    const path = anyClash(world, copy)
    return path && resolveThree(copy.root, path)
  },
  settle(world, copy) {
    const path = anyClash(world, copy)
    const confirm = world.random() < 0.5
    const choice = path && pick(world, SETTLE_CHOICES)
    // A person who says yes to a file with marked lines in it sends them to everybody, which the run takes for a fault.
    return choice && settleSuperposition(copy.root, [path], choice, { confirm: confirm && choice !== 'file' })
  },
  resolve: (world, copy) => resolveConflict(copy.root, pick(world, ['mine', 'theirs'] as const)),
  /** Two people settle one clash at the same moment. */
  async bothSettle(world, copy) {
    const path = anyClash(world, copy)
    const other = anyOther(world, copy)
    const words = ['resolve', '.', pick(world, SETTLE_CHOICES.slice(0, 4)), path ?? '', '--yes']
    const settled = () =>
      settleSuperposition(copy.root, [path!], pick(world, SETTLE_CHOICES.slice(0, 4)), { confirm: true })
    return path && [other.name, words, await Promise.all([settled(), quarn(other, words)])]
  },
} satisfies Record<string, Deed>

const WRITING = {
  edit: (world, copy) => editAt(world, copy, pick(world, world.random() < 0.9 ? filesOf(copy) : [newName(world)])),
  /** One save changes several files, which then clash in one merge. */
  editSeveral: (world, copy) => FILES.map(path => editAt(world, copy, path)),
  /** A file that the never-share list keeps out of every save, whatever the copy takes in. */
  hide: (world, copy) => editAt(world, copy, join(pick(world, ['', 'notes', 'moved']), SECRET)),
  /** The same with a file of settings that others may share, also from before this person made the rule. */
  async keepOwn(world, copy) {
    const name = pick(world, OWN)
    const path = join(pick(world, ['', 'notes']), name)
    const rules = copy.read(DOT_IGNORE) ?? ''
    if (!linesIn(rules).includes(name) && world.random() < 0.5) copy.write(DOT_IGNORE, `${rules}${name}\n`)
    const edited = editAt(world, copy, path)
    // Where a folder has its place by now, a file in there was edited.
    const written = world.written.get(`${copy.name.toLowerCase()} ${world.lines}`)!
    const isSaved = (await savedHashes(copy.root, undefined, [written.path]))?.has(written.path)
    const isOwn = neverSharedTest(copy.root)(written.path, false) && !isSaved
    if (isOwn) written.isOwn = true
    return [edited, isOwn]
  },
  /** A file beside one whose name differs from its own in letter case alone. */
  twin(world, copy) {
    const path = pick(world, filesOf(copy))
    const other = join(dirname(path), otherCase(basename(path)))
    return existsSync(join(copy.root, other)) ? undefined : editAt(world, copy, other)
  },
  large(world, copy) {
    if (!existsSync(join(copy.root, 'film.txt'))) copy.write('film.txt', film.join('\n'))
    return editAt(world, copy, 'film.txt')
  },
  /** Somebody makes a file a program, or an ordinary one again. */
  mode(world, copy) {
    const path = pick(world, filesOf(copy))
    const file = join(copy.root, path)
    const found = statSync(file, { throwIfNoEntry: false })
    if (found?.isFile()) chmodSync(file, found.mode ^ 0o111)
    return path
  },
  remove(world, copy) {
    const path = pick(world, filesOf(copy))
    const lines = linesIn(copy.read(path) ?? '')
    rmSync(join(copy.root, path), { force: true })
    for (const line of lines) takeOut(world, copy, line)
    return path
  },
  move(world, copy) {
    const path = pick(world, filesOf(copy))
    return moveFile(copy, path, join(pick(world, ['', 'notes', 'moved']), basename(path)))
  },
  /** A file makes room for a folder of its own name, and goes into it. */
  intoFolder(world, copy) {
    const path = pick(world, filesOf(copy))
    // What lies beside a clash is named after it, and nobody makes folders of it.
    if (path.includes('~') || !statSync(join(copy.root, path), { throwIfNoEntry: false })?.isFile()) return undefined
    renameSync(join(copy.root, path), join(copy.root, `${path}.moving`))
    return moveFile(copy, `${path}.moving`, join(path, basename(path)))
  },
  /** A folder gets another name, while others may be writing in it. */
  moveFolder(world, { root }) {
    const [from, to] = [pick(world, FOLDERS), pick(world, FOLDERS)]
    if (!existsSync(join(root, from)) || existsSync(join(root, to))) return undefined
    renameSync(join(root, from), join(root, to))
    return `${from} -> ${to}`
  },
  /** A name in capitals, or back in small letters. */
  recase(world, copy) {
    const path = pick(world, filesOf(copy))
    return moveFile(copy, path, join(dirname(path), otherCase(basename(path))))
  },
} satisfies Record<string, Deed>

const SINGLE = { ...SAVING_AND_SENDING, ...CLASHES, ...MOVES }

export const DEEDS = {
  ...WRITING,
  ...SINGLE,
  /** They go on writing while something else runs. */
  async typing(world, copy): Promise<unknown> {
    const name = pick(world, [...(['save', 'push', 'pull', 'pull'] as const), ...keysOf(SINGLE)])
    const running = Promise.resolve(SINGLE[name](world, copy))
    await wait(world.random() ** 2 * 1500)
    return [name, WRITING.edit(world, copy), await running]
  },
  /** An editor saves again and again while something else runs. */
  async editor(world, copy): Promise<unknown> {
    const name = pick(world, keysOf(SINGLE))
    const path = anyClash(world, copy) ?? pick(world, filesOf(copy))
    const first = `${copy.name.toLowerCase()} ${++world.lines}`
    const { lines, answer } = await editorAt(copy, path, first, () => SINGLE[name](world, copy))
    // Who erases the very file asks for what it holds by then to go.
    const isErased = name === 'erase' && copy.read(path) === null
    for (const line of isErased ? [] : lines) world.written.set(line, { line, by: copy, path })
    return [name, path, lines.length, lines[0], answer]
  },
  killed,
  /** Somebody else does something at the same moment. */
  async crossing(world, copy): Promise<unknown> {
    const name = pick(world, [...(['push', 'push', 'pull', 'settle'] as const), ...keysOf(SINGLE)])
    const other = anyOther(world, copy)
    return [name, other.name, await Promise.all([SINGLE[name](world, copy), command(world, other)])]
  },
  /** A command in a terminal, and something else in the application at the same time. */
  async besides(world, copy): Promise<unknown> {
    const name = pick(world, keysOf(SINGLE))
    return [name, await Promise.all([SINGLE[name](world, copy), killed(world, copy)])]
  },
  /** The cloud goes away while something runs, and is back after it. */
  async away(world, copy): Promise<unknown> {
    const name = pick(world, [...(['push', 'push', 'pull', 'settle'] as const), ...keysOf(SINGLE)])
    const running = Promise.resolve(SINGLE[name](world, copy))
    await wait(world.random() ** 2 * 1500)
    await world.around.cloud.kill()
    const said = await running
    await world.around.cloud.start()
    return [name, said]
  },
  /** The disk has next to no room while something runs. */
  async full(world, copy): Promise<unknown> {
    const { disk } = world.around
    const name = pick(world, [...(['save', 'push', 'pull', 'settle'] as const), ...keysOf(SINGLE)])
    const left = Math.floor(world.random() ** 3 * 2_000_000)
    disk?.fill(left)
    try {
      return disk && [name, left, await SINGLE[name](world, copy)]
    } catch (error) {
      // Where not even a lock finds room, the programs tell people so.
      if (isDiskFull(error)) return [name, left, error]
      throw error
    } finally {
      disk?.empty()
      forgetFreeSpace()
    }
  },
} satisfies Record<string, Deed>

type DeedName = keyof typeof DEEDS

const OFTEN: Partial<Record<DeedName, number>> = {
  edit: 16,
  save: 8,
  push: 8,
  pull: 8,
  show: 4,
  typing: 8,
  editor: 8,
  settle: 6,
  view: 3,
  editSeveral: 4,
  hide: 2,
  keepOwn: 4,
  takeSave: 2,
  killed: 4,
  giveFolder: 2,
  crossing: 8,
  bothSettle: 4,
  moveFolder: 2,
  away: 3,
  full: 3,
  erase: 3,
  intoFolder: 2,
}

/** Every deed, as often as it is to come up. */
export const DEALT: DeedName[] = keysOf(DEEDS).flatMap(name => Array<DeedName>(OFTEN[name] ?? 1).fill(name))

function anyOther(world: World, copy: SharedCopy): SharedCopy {
  return pick(
    world,
    world.copies.filter(one => one !== copy),
  )
}

function keysOf<Name extends string>(record: Record<Name, unknown>): Name[] {
  return Object.keys(record) as Name[]
}

function newName(world: World): string {
  return `new-${world.lines}.txt`
}

function otherCase(name: string): string {
  return name === name.toLowerCase() ? name.toUpperCase() : name.toLowerCase()
}

function editAt(world: World, copy: SharedCopy, place: string): string {
  // A folder of that name may have taken the file in.
  let path = place
  while (isFolder(join(copy.root, path))) path = join(path, 'in it')
  const lines = linesIn(copy.read(path) ?? '')
  const at = Math.floor(world.random() * (lines.length + 1))
  const line = `${copy.name.toLowerCase()} ${++world.lines}`
  const [replaced] = lines.splice(at, world.random() < 0.5 ? 1 : 0, line)
  copy.write(path, `${lines.join('\n')}\n`)
  takeOut(world, copy, replaced)
  world.written.set(line, { line, by: copy, path })
  return `${path}:${at}`
}

/** The files that a person takes for the project's own, and those that it began with. */
function filesOf(copy: SharedCopy): string[] {
  const own = [...filesHere(copy).keys()].filter(path => !/(^|\/)\./.test(path))
  return [...new Set([...FILES.filter(path => !isFolder(join(copy.root, path))), ...own])]
}

function moveFile(copy: SharedCopy, from: string, to: string): string | undefined {
  const target = join(copy.root, to)
  if (!copy.read(from) || existsSync(target)) return undefined
  mkdirSync(dirname(target), { recursive: true })
  renameSync(join(copy.root, from), target)
  return `${from} -> ${to}`
}

/** The person takes a line out themselves: only a save still has to hold it. */
function takeOut(world: World, copy: SharedCopy, line: string | undefined): void {
  const written = world.written.get(line ?? '')
  if (written?.by === copy && !written.saved && !isElsewhere(copy, written.line)) world.written.delete(written.line)
}

/** The set-aside file of a version shown at a path is that path's text too. */
function isElsewhere(copy: SharedCopy, line: string): boolean {
  return [...everyFile(copy)].some(([path, lines]) => !path.startsWith('.velloran/') && lines.includes(line))
}
