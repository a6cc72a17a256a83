import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { resolveConflict } from '../src/vault/copy/clashes/resolve-conflict.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import { SETTLE_CHOICES } from '../src/vault/copy/clashes/settle-choice.ts'
import { resolveThree } from '../src/vault/copy/clashes/three-way-view.ts'
import { saveNow } from '../src/vault/copy/cycle/save-cycle.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { pushNow } from '../src/vault/copy/moves/push-now.ts'
import { readSuperposed } from '../src/vault/copy/record/superposition-record.ts'
import { swapSuperposition } from '../src/vault/copy/record/swap.ts'
import { kelm } from '../src/vault/engine/kelm.ts'
import { kelmRows } from '../src/vault/engine/kelm-rows.ts'
import { readPositionNow } from '../src/vault/history/position.ts'
import type { SharedCopy } from './support/shared-project.ts'

const FILES = ['a.txt', 'b.txt', 'notes/c.md']
/** A line that somebody wrote, each one of a kind, and did not take out again before it was saved. */
type Written = { line: string; by: SharedCopy; path: string; saved?: { save: string; path: string } }

type World = { copies: SharedCopy[]; random: () => number; written: Map<string, Written>; lines: number }

/**
 * People edit, save, push, pull, show other versions and settle at random. After every step each line that a person
 * wrote is in their folder or in a save; at the end each saved line can be read from its save in everybody's copy, and
 * all copies agree.
 */
export async function randomCopies(copies: SharedCopy[], seed: number, steps: number): Promise<Record<string, number>> {
  const world: World = { copies, random: randomFrom(seed), written: new Map(), lines: 0 }
  const done: Record<string, number> = {}
  const trail: string[] = []
  for (let step = 0; step < steps; step++) {
    const copy = pick(world, copies)
    const name = pick(world, DEALT)
    const said = await copy.does(() => STEPS[name](world, copy))
    trail.push(`${step} ${copy.name} ${name} ${JSON.stringify(said)?.slice(0, 300) ?? ''}`)
    done[name] = (done[name] ?? 0) + 1
    const lost = await copy.does(() => lostLine(world, copy))
    if (lost) throw new Error(`seed ${seed}: "${lost}" is lost after\n${trail.slice(-12).join('\n')}`)
  }
  await agree(world, trail)
  await readEverySave(world)
  return { ...done, lines: world.lines }
}

type StepName = 'edit' | 'remove' | 'save' | 'push' | 'pull' | 'show' | 'view' | 'settle' | 'typing' | 'resolve'

type Step = (world: World, copy: SharedCopy) => Promise<unknown> | unknown

const STEPS: Record<StepName, Step> = {
  edit(world, copy) {
    const path = pick(world, world.random() < 0.9 ? FILES : [`new-${world.lines}.txt`])
    const lines = linesIn(copy.read(path) ?? '')
    const at = Math.floor(world.random() * (lines.length + 1))
    const line = `${copy.name.toLowerCase()} ${++world.lines}`
    const [replaced] = lines.splice(at, world.random() < 0.5 ? 1 : 0, line)
    copy.write(path, `${lines.join('\n')}\n`)
    takeOut(world, copy, replaced)
    world.written.set(line, { line, by: copy, path })
    return `${path}:${at}`
  },
  remove(world, copy) {
    const path = pick(world, FILES)
    const lines = linesIn(copy.read(path) ?? '')
    rmSync(join(copy.root, path), { force: true })
    for (const line of lines) takeOut(world, copy, line)
    return path
  },
  save: (_, copy) => saveNow(copy.root, 'a save'),
  push: (_, copy) => pushNow(copy.root),
  pull: (_, copy) => syncNow(copy.root),
  show(world, copy) {
    const path = openPath(world, copy)
    return (
      path && swapSuperposition(copy.root, path, pick(world, [{}, {}, { to: 'kept' }, { beside: true, all: true }]))
    )
  },
  view(world, copy) {
    const path = openPath(world, copy)
    return path && resolveThree(copy.root, path)
  },
  settle(world, copy) {
    const path = openPath(world, copy)
    const confirm = world.random() < 0.5
    return path && settleSuperposition(copy.root, [path], pick(world, SETTLE_CHOICES), { confirm })
  },
  /** They go on writing while something else runs. */
  async typing(world, copy): Promise<unknown> {
    const name = pick(world, ['save', 'push', 'pull', 'pull', 'show', 'view', 'settle'] as const)
    const running = Promise.resolve(STEPS[name](world, copy))
    await wait(world.random() * 1500)
    return [name, STEPS.edit(world, copy), await running]
  },
  resolve: (world, copy) => resolveConflict(copy.root, pick(world, ['mine', 'theirs'] as const)),
}

const DEALT: StepName[] = [
  ...Array<StepName>(8).fill('edit'),
  ...Array<StepName>(4).fill('save'),
  ...Array<StepName>(4).fill('push'),
  ...Array<StepName>(4).fill('pull'),
  ...Array<StepName>(3).fill('show'),
  ...Array<StepName>(3).fill('typing'),
  'view',
  'settle',
  'settle',
  'remove',
  'resolve',
]

function openPath(world: World, copy: SharedCopy): string | undefined {
  const open = Object.keys(readSuperposed(copy.root).paths)
  return open.length > 0 ? pick(world, open) : undefined
}

/** The person takes a line out themselves: only a save still has to hold it. */
function takeOut(world: World, copy: SharedCopy, line: string | undefined): void {
  const written = world.written.get(line ?? '')
  if (written?.by === copy && !written.saved && !isElsewhere(copy, written.line)) world.written.delete(written.line)
}

/** The set-aside file of a version shown at a path is that path's text too. */
function isElsewhere(copy: SharedCopy, line: string): boolean {
  return [...linesOnDisk(copy)].some(([path, lines]) => !path.startsWith('.velloran/') && lines.includes(line))
}

/** A line of this person's that is neither in their folder nor in a save. Newly saved lines are noted. */
async function lostLine(world: World, copy: SharedCopy): Promise<string | undefined> {
  const unsaved = [...world.written.values()].filter(written => written.by === copy && !written.saved)
  if (unsaved.length === 0) return undefined
  const onDisk = linesOnDisk(copy)
  const save = (await readPositionNow(copy.root))?.revision
  const saved = new Map<string, string[]>()
  for (const written of unsaved) {
    const holders = [...onDisk].filter(([, lines]) => lines.includes(written.line)).map(([path]) => path)
    // What was written while a save was made may be in that save and, with another version shown, nowhere else.
    for (const path of save ? [...holders, written.path] : []) {
      if (!saved.has(path)) saved.set(path, linesIn((await savedText(copy, path, save!)) ?? ''))
      if (saved.get(path)!.includes(written.line)) written.saved = { save: save!, path }
    }
    if (holders.length === 0 && !written.saved) return `${written.line}" of "${written.path}`
  }
  return undefined
}

function linesOnDisk(copy: SharedCopy): Map<string, string[]> {
  const paths = readdirSync(copy.root, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name).slice(copy.root.length + 1))
    .filter(path => !path.startsWith('.quarn/'))
  return new Map(paths.map(path => [path, linesIn(readFileSync(join(copy.root, path), 'utf8'))]))
}

async function savedText(copy: SharedCopy, path: string, save: string): Promise<string | null> {
  const output = join(copy.root, '.quarn', 'read-by-the-test')
  const run = await kelm(copy.root, ['file', 'write', '--path', path, '--revision', save, '--output', output])
  try {
    return run.ok ? readFileSync(output, 'utf8') : null
  } finally {
    rmSync(output, { force: true })
  }
}

/** Everybody settles what is open, saves, and moves to the vault's newest save: then all folders are alike. */
async function agree({ copies }: World, trail: string[]): Promise<void> {
  for (let round = 0; round < 4; round++)
    for (const copy of copies)
      await copy.does(async root => {
        const said = [
          await resolveConflict(root, 'mine'),
          await settleSuperposition(root, [], 'kept', { confirm: true }),
          await saveNow(root, 'the last save', { all: true, yes: true }),
          await pushNow(root),
          await syncNow(root),
        ]
        trail.push(`${copy.name} ends ${JSON.stringify(said).slice(0, 600)}`)
      })
  const [first, ...others] = copies.map(copy =>
    JSON.stringify([...linesOnDisk(copy)].filter(([path]) => !/~kept/.test(path))),
  )
  if (others.some(other => other !== first)) throw new Error(`the copies differ:\n${trail.slice(-20).join('\n')}`)
}

/** Every saved line can be read from its save, by everybody, and each of those saves is in the branch's history. */
async function readEverySave({ copies, written }: World): Promise<void> {
  for (const copy of copies)
    await copy.does(async () => {
      const history = await savesHeld(copy.root)
      const texts = new Map<string, string[]>()
      for (const { line, saved } of written.values()) {
        if (!saved) continue
        const key = `${saved.save}|${saved.path}`
        if (!texts.has(key)) texts.set(key, linesIn((await savedText(copy, saved.path, saved.save)) ?? ''))
        if (!history.has(saved.save) || !texts.get(key)!.includes(line))
          throw new Error(`${copy.name} cannot reach "${line}", saved in ${key}`)
      }
    })
}

/** The saves that a copy's newest one comes from, through both parents. */
async function savesHeld(root: string): Promise<Set<string>> {
  const held = new Set<string>()
  const next = [(await readPositionNow(root))?.revision]
  while (next.length > 0) {
    const from = next.pop()
    if (!from || held.has(from)) continue
    const run = await kelm(root, ['--json', 'history', '20000', '--revision', from], { offline: true })
    for (const row of kelmRows<{ revision: string; parent: string[] }>(run.out, 'revisionHistoryEntry')) {
      if (held.has(row.revision)) break
      held.add(row.revision)
      next.push(...row.parent)
    }
  }
  return held
}

function linesIn(text: string): string[] {
  return text.split('\n').filter(line => line !== '')
}

function pick<Item>(world: Pick<World, 'random'>, items: readonly Item[]): Item {
  return items[Math.floor(world.random() * items.length)]!
}

function randomFrom(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
