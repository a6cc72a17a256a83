import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { readSwaps } from '../../src/vault/copy/clashes/beside/swaps-record.ts'
import { resolveConflict } from '../../src/vault/copy/clashes/resolve-conflict.ts'
import { settleSuperposition } from '../../src/vault/copy/clashes/settle.ts'
import { switchBranch } from '../../src/vault/copy/moves/branch-switch.ts'
import { syncNow } from '../../src/vault/copy/moves/pull.ts'
import { type SaveResult, saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { commitPaths } from '../../src/vault/copy/saves/commit-paths.ts'
import { howItStands } from '../../src/vault/copy/standing/how-it-stands.ts'
import { bringBackNow, pushNow } from '../../src/vault/copy/transfer/push-now.ts'
import { sparseSet } from '../../src/vault/copy/view/sparse-set.ts'
import { branchesOf } from '../../src/vault/history/branches.ts'
import { readPositionNow } from '../../src/vault/history/position.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { stillUnshared } from '../../src/vault/never-share/still-unshared.ts'
import { filledTest } from '../../src/vault/projects/project-links.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { asideRuns, asideUntold, endedByNobody, lostLine, openVersions, readEverySave, toldWrongly } from './checks.ts'
import { DEALT, DEEDS } from './deeds.ts'
import { type Around, filesHere, isOwn, isSecret, pick, randomFrom, type World } from './world.ts'

/**
 * People edit, save, sync, settle, go back in the history, change branches and what their copy takes in, at random, and
 * now and then an operation is killed. After every step each line that a person wrote is in their folder or in a save,
 * and none that the never-share list keeps is in a save. At the end each saved line can be read from its save in
 * everybody's copy, and all copies agree.
 */
export async function randomCopies(
  copies: SharedCopy[],
  seed: number,
  steps: number,
  around: Around,
): Promise<Record<string, number>> {
  const random = randomFrom(seed)
  const world: World = {
    copies,
    random,
    written: new Map(),
    lines: 0,
    branches: 0,
    sent: [],
    dropped: new Set(),
    settled: new Set(),
    around,
  }
  const done: Record<string, number> = {}
  const trail = newTrail()
  for (let step = 0; step < steps; step++) {
    const copy = pick(world, copies)
    const name = pick(world, DEALT)
    const open = copies.map(openVersions)
    const aside = copies.map(({ root }) => new Set(asideRuns(root)))
    const said = await copy.does(() => DEEDS[name](world, copy))
    trail.add(`${step} ${copy.name} ${copies.indexOf(copy)} ${name}`, said)
    done[name] = (done[name] ?? 0) + 1
    // Who takes the never-share list of another save hears which files it opens.
    if (/droppedNeverShare|no longer on the never-share list/.test(JSON.stringify(said) ?? ''))
      for (const one of world.written.values()) if (one.by === copy) delete one.isOwn
    const wrong = await copy.does(root => toldWrongly(root, name, said))
    if (wrong) throw new Error(`seed ${seed}: ${copy.name} was told of ${wrong} after\n${trail.last(12)}`)
    // Two of them may have been at work.
    for (const [at, one] of copies.entries()) {
      const ended = endedByNobody(world, one, name, open[at]!)
      if (ended) throw new Error(`seed ${seed}: the clash of ${ended} ended without a word after\n${trail.last(12)}`)
      const untold = asideUntold(one.root, aside[at]!, said)
      if (untold) throw new Error(`seed ${seed}: ${one.name} does not hear of ${untold} after\n${trail.last(12)}`)
      const lost = await one.does(() => lostLine(world, one))
      if (lost) throw new Error(`seed ${seed}: "${lost}" is lost after\n${trail.last(12)}`)
    }
  }
  await agree(world, trail)
  await readEverySave(world)
  return { ...done, lines: world.lines }
}

type Trail = { add(what: string, said: unknown): void; last(steps: number): string }

/** What happened so far. A file that VELLORAN_TEST_TRAIL names gets every step in full, with its time. */
export function newTrail(file = process.env.VELLORAN_TEST_TRAIL): Trail {
  const steps: string[] = []
  return {
    add(what, said) {
      const step = `${what} ${JSON.stringify(said) ?? ''}`
      // What a push and a pull came to stands at the end of a long step.
      steps.push(step.slice(0, 2000))
      if (file) appendFileSync(file, `${new Date().toISOString()} ${step}\n`)
    },
    last: count => steps.slice(-count).join('\n'),
  }
}

/** Everybody settles what is open, saves, and moves to the vault's newest save: then all folders are alike. */
export async function agree({ copies }: Pick<World, 'copies'>, trail: Trail): Promise<void> {
  const all = async (what: string, work: (root: string) => Promise<unknown>) => {
    for (const copy of copies) trail.add(`${copy.name} ${copies.indexOf(copy)} ${what}`, await copy.does(work))
  }
  await all('sends', sendBranches)
  let states: string[] = []
  for (let round = 0; round < 8; round++) {
    await all('ends', finish)
    // What was shared no more stays one's own when others share it again.
    const own = copies.flatMap(({ root }) => stillUnshared(root))
    states = await Promise.all(copies.map(copy => stateOf(copy, own)))
    // Who settles a clash before the others' settling has come opens it again.
    const isOpen = copies.some(copy => openVersions(copy).size > 0)
    if (isOpen || new Set(states).size > 1) continue
    const marked = [...filesHere(copies[0]!)].find(
      ([path, lines]) => !/~kept/i.test(path) && lines.some(line => /^[<>]{7} /.test(line)),
    )
    if (marked) throw new Error(`the marked lines of a clash were sent to everybody in ${marked[0]}`)
    return
  }
  await all('stands', async root => [
    await projectStatus(root),
    await howItStands(root, 'older', 'merge', 'clashes', 'outside'),
    readSwaps(root),
    stillUnshared(root),
    readdirSync(root, { recursive: true }).filter(path => !String(path).startsWith('.quarn')),
  ])
  throw new Error(`the copies differ:\n${trail.last(20)}\n${states.join('\n')}`)
}

async function stateOf(copy: SharedCopy, own: string[]): Promise<string> {
  // Who may not open a project that fills a folder has nothing there, and what one writes there stays one's own.
  const isFilled = await copy.does(filledTest)
  const isShared = (path: string) =>
    !/~kept/i.test(path) &&
    !isSecret(path) &&
    !isOwn(path) &&
    !isFilled(path) &&
    !own.some(held => path.toLowerCase().startsWith(held.toLowerCase()))
  const files = [...filesHere(copy)].filter(([path]) => isShared(path)).sort()
  const programs = files.flatMap(([path]) => (statSync(join(copy.root, path)).mode & 0o100 ? [path] : []))
  return JSON.stringify([(await readPositionNow(copy.root))?.revision, files, programs])
}

/**
 * What somebody saved on other branches goes to the vault too, so that everybody can read it. `main` goes first, as most
 * branches begin there, and everybody ends there.
 */
async function sendBranches(root: string): Promise<unknown[]> {
  const said = await finish(root)
  const { branches } = await branchesOf(root)
  const own = branches.flatMap(({ name, remote }) => (remote || name === 'main' ? [] : [name]))
  if (own.length === 0) return said
  // Each began on an older one.
  own.sort(new Intl.Collator('en', { numeric: true }).compare)
  for (const name of ['main', ...own]) {
    // A merge that waits has to end first.
    if (!(await switchBranch(root, name)).ok) said.push(...(await finish(root)))
    said.push(name, await switchBranch(root, name), ...(await finish(root)))
  }
  return [...said, await switchBranch(root, 'main')]
}

async function finish(root: string): Promise<unknown[]> {
  // What somebody took out of what the project shares is shared again.
  const list = join(root, DOT_IGNORE)
  if (existsSync(list)) writeFileSync(list, readFileSync(list, 'utf8').replace(/^(?:\/|own-).*\n/gm, ''))
  // What somebody wrote where another project fills the folder is in the way of branches that have the folder themselves.
  const clearFilled = async () => {
    const status = await projectStatus(root)
    const filled = status.ok ? status.unsavable.filter(({ why }) => why === 'filled') : []
    for (const { path } of filled) rmSync(join(root, path))
  }
  // Kept copies are saved only when they are named. Who names one with marked lines has put them together.
  const saveKept = () => {
    const kept = readSwaps(root).kept ?? []
    for (const { path } of kept) {
      const text = readFileSync(join(root, path), 'utf8')
      writeFileSync(join(root, path), text.replace(/^(?:[<>|]{7} .*|={7})\n/gm, ''))
    }
    return (
      kept.length > 0 &&
      commitPaths(
        root,
        kept.map(({ path }) => path),
      )
    )
  }
  // A file and a folder of one name: people are told to move one of them away.
  const past = async <Answer>(run: () => Promise<Answer>) => {
    let said: unknown = await run()
    let { error = '', code, paths = [] } = said as { error?: string; code?: string; paths?: string[] }
    // Each branch that has to go first names its own.
    for (let round = 0; code === 'obliterated' && round < 5; round++)
      ({ error = '', code, paths = [] } = said = await bringBackNow(root, paths))
    const named = /(?:^|locally |\()([^(]+?) is a (?:file on one side|folder with files)/.exec(error)?.[1]
    if (named === undefined) return [said]
    renameSync(join(root, named), join(root, `${named} moved`))
    return [said, await saveNow(root, 'out of the way', { all: true, yes: true }), await run()]
  }
  // On an older save, what is of another kind in the newest one has to go first. Each refusal names one file.
  const save = async (words: string) => {
    const said: SaveResult[] = [await saveNow(root, words, { all: true, yes: true })]
    for (let round = 0; round < 9; round++) {
      const named = /: move (.+) out of the project's folder first$/.exec(said.at(-1)!.error ?? '')?.[1]
      if (named === undefined) break
      renameSync(join(root, named), `${root} ${basename(named)} ${Date.now()}`)
      said.push(await saveNow(root, words, { all: true, yes: true }))
    }
    return said
  }
  return [
    await clearFilled(),
    await resolveConflict(root, 'mine'),
    await settleSuperposition(root, [], 'kept', { confirm: true }),
    ...(await save('the last save')),
    await saveKept(),
    ...(await past(() => sparseSet(root, { mode: 'whole' }))),
    await clearFilled(),
    ...(await save('what was out of view')),
    ...(await past(() => pushNow(root))),
    ...(await past(() => syncNow(root))),
  ]
}
