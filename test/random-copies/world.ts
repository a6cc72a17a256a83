import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { kelm } from '../../src/vault/engine/kelm.ts'
import { kelmRows } from '../../src/vault/engine/output/output-lines.ts'
import type { TestCloud } from '../support/cloud.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import type { SmallDisk } from '../support/small-disk.ts'

/** A file of this name is never shared, in whatever folder and letter case. */
export const SECRET = 'diary.secret'
export const isSecret = (path: string): boolean => /\.secret(?:\/|$)/i.test(path)

/** Files that some keep to themselves and others share. */
export const OWN = ['own-1.cfg', 'own-2.cfg', 'own-3.cfg', 'own-4.cfg']
export const isOwn = (path: string): boolean => OWN.some(name => path.toLowerCase().split('/').includes(name))

/** A line that somebody wrote, each one of a kind, and did not take out again before it was saved. */
type Written = {
  line: string
  by: SharedCopy
  path: string
  /** Where it lay when last looked for: people move files. */
  lay?: string[]
  saved?: { save: string; path: string }
  isOwn?: true
  isErased?: true
}

export type World = {
  copies: SharedCopy[]
  random: () => number
  written: Map<string, Written>
  /** How many lines have been written so far. */
  lines: number
  /** How many branches have been made so far. */
  branches: number
  /** Saves made elsewhere than where a copy stands: somebody sent changes to another branch. */
  sent: { save: string; path: string }[]
  /** Saves that only a branch held which somebody deleted. */
  dropped: Set<string>
  /** Versions that somebody settled, as `openVersions` names them. */
  settled: Set<string>
  around: Around
}

/** What the copies stand on. */
export type Around = {
  /** Gives everybody a project that somebody made. */
  share: (project: string) => void
  cloud: Pick<TestCloud, 'kill' | 'start'>
  /** The disk that all of them lie on, where this machine lets a test make one. */
  disk: SmallDisk | undefined
}

/** Something that a person does; what it answers goes into the trail that a failure shows. */
export type Deed = (world: World, copy: SharedCopy) => Promise<unknown> | unknown

export function pick<Item>({ random }: Pick<World, 'random'>, items: readonly Item[]): Item {
  return items[Math.floor(random() * items.length)]!
}

export function randomFrom(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export function linesIn(text: string): string[] {
  return text.split('\n').filter(line => line !== '')
}

/** The files of the project as they lie in the folder. */
export function filesHere(copy: SharedCopy): Map<string, string[]> {
  return new Map([...everyFile(copy)].filter(([path]) => !path.startsWith('.quarn/')))
}

/** Where the engine's folder keeps what an operation moved out of the way, or a save in part put away for its length. */
const KEPT_ASIDE = ['.quarn/velloran-set-aside/', '.quarn/velloran-partial/']

/** The same, with what was set aside here. */
export function everyFile({ root }: SharedCopy): Map<string, string[]> {
  const paths = pathsBelow(root).filter(
    path => !path.startsWith('.quarn/') || KEPT_ASIDE.some(folder => path.startsWith(folder)),
  )
  return new Map(paths.map(path => [path, linesIn(readFileSync(join(root, path), 'utf8'))]))
}

/** What this person's copies of the projects hold that were made of folders of this one. */
export function linesApart({ home }: SharedCopy): Set<string> {
  const folder = join(home, 'Velloran')
  const paths = existsSync(folder) ? pathsBelow(folder).filter(path => !path.includes('/.quarn/')) : []
  return new Set(paths.flatMap(path => linesIn(readFileSync(join(folder, path), 'utf8'))))
}

function pathsBelow(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name).slice(folder.length + 1))
  } catch {
    // Something that runs took a folder away while it was read.
    return pathsBelow(folder)
  }
}

/** What a save holds at a path. */
export async function savedLines({ root }: SharedCopy, path: string, save: string): Promise<string[]> {
  const output = join(root, '.quarn', 'read-by-the-test')
  const run = await kelm(root, ['file', 'write', '--path', path, '--revision', save, '--output', output])
  try {
    return run.ok ? linesIn(readFileSync(output, 'utf8')) : []
  } finally {
    rmSync(output, { force: true })
  }
}

/** The same, each asked of the engine once. */
export function readingOnce(copy: SharedCopy): (path: string, save: string) => Promise<string[]> {
  const read = new Map<string, Promise<string[]>>()
  return (path, save) => {
    const key = `${save}|${path}`
    if (!read.has(key)) read.set(key, savedLines(copy, path, save))
    return read.get(key)!
  }
}

/** The saves that these come from, through both parents, with themselves; the newest first. */
export async function savesBehind(root: string, saves: (string | undefined)[]): Promise<Set<string>> {
  const held = new Set<string>()
  const next = [...saves]
  while (next.length > 0) {
    const from = next.pop()
    if (!from || held.has(from)) continue
    const run = await kelm(root, ['--json', 'history', '20000', '--revision', from])
    for (const row of kelmRows<{ revision: string; parent: string[] }>(run.out, 'revisionHistoryEntry')) {
      if (held.has(row.revision)) break
      held.add(row.revision)
      next.push(...row.parent)
    }
  }
  return held
}

/** Every branch that this copy or the vault has, with the newest save that each of the two knows of it. */
export async function branchTips(root: string): Promise<Map<string, string[]>> {
  const run = await kelm(root, ['--json', 'branch', 'list'])
  const tips = new Map<string, string[]>()
  for (const { name, latest, archived } of kelmRows<BranchRow>(run.out, 'branchListEntry'))
    if (!archived && latest) tips.set(name, [...(tips.get(name) ?? []), latest])
  return tips
}

type BranchRow = { name: string; latest: string; archived: boolean }
