/*
 * Sets several copies of one project to work at the same time: lines are typed, keys and buttons
 * pressed, commands run or killed, and an agent's hook called, while the cloud goes away now and
 * then. The works of all desks overlap and share one random source, one trail and one map of
 * written lines. Once all have ended and the copies have been put through the agreement step, that
 * map is held against what folders and saves contain. The desks are filled in by the setup, so
 * nothing may draw on them earlier.
 */
import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { revisionFileSizes } from '../src/vault/history/save-sizes.ts'
import { startVault } from '../src/vault/start.ts'
import { agree, newTrail } from './random-copies/random-copies.ts'
import { branchTips, everyFile, filesHere, pick, randomFrom, savedLines, savesBehind } from './random-copies/world.ts'
import { type AtVelloran, openVelloran } from './support/application.ts'
import { startCloud } from './support/cloud.ts'
import { atTerminal, ended, killAll, type Terminal } from './support/quarn.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, teamProject } from './support/shared-project.ts'

/** The long run of `npm run bench -- random-desks` says what to do; by itself this is a short one. */
const { VELLORAN_TEST_SEED = '1', VELLORAN_TEST_STEPS = '8' } = process.env
const FILES = ['a.txt', 'b.txt', 'notes/c.md']

/** One person's copy, with all that works in it. */
type Desk = { copy: SharedCopy; window: AtVelloran; terminal: Terminal }

const cloud = await startCloud()
/**
 * The seed fixes the numbers but not who draws which: the works run at once and share this source,
 * so a second run with the same seed can go differently.
 */
const world = { random: randomFrom(Number(VELLORAN_TEST_SEED)) }
const trail = newTrail()
/** Each line with where it was written, and when. */
const written = new Map<string, string>()
/**
 * Position matters: the first desk's trouble is the cloud's absence, and the last desk gets
 * settings of its own.
 */
let desks: Desk[] = []

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  const files = Object.fromEntries(FILES.map(path => [path, 'start\n']))
  const copies = await teamProject(cloud, 'Desks', files, 'Ann', 'Bob', 'Carol')
  const open = async (copy: SharedCopy) => {
    return { copy, window: await openVelloran(copy), terminal: atTerminal(copy.name, copy.env) }
  }
  desks = await Promise.all(copies.map(open))
  const { copy, terminal } = desks.at(-1)!
  // One desk alone gets these, so copies with different settings work on the same project.
  for (const setting of ['quiet-time 15', 'auto-save on']) await terminal.quarn(`config "${copy.root}" ${setting}`)
})
afterAll(() => Promise.all(desks.map(({ window }) => window.close())))

/**
 * The size of the map makes the line one of a kind: with 12 lines noted, a copy named Ann writes
 * "Ann 12" and may put it into new-12.txt. Nothing is awaited in here, so two works cannot take
 * the same number.
 */
function write({ copy }: Desk, by = copy.name): string {
  const line = `${by} ${written.size}`
  const path = pick(world, [...FILES, `new-${written.size}.txt`])
  written.set(line, `${copy.name}'s ${path}, ${new Date().toISOString()}`)
  // A command may have taken the folder or the file away meanwhile; both are made again. Appending
  // leaves in place what others wrote there.
  mkdirSync(dirname(join(copy.root, path)), { recursive: true })
  appendFileSync(join(copy.root, path), `${line}\n`)
  return path
}

/**
 * A key listed twice is twice as likely: 2 in 11 for each of the Ctrl keys, 1 in 11 for each
 * other.
 */
const KEYS = ['Ctrl+s', 'Ctrl+s', 'Ctrl+Shift+S', 'Ctrl+Shift+S', 'ArrowLeft', 'End', 'ArrowDown', '1', '2', '3', '4']
const BUTTONS = [
  ...['Bring this back', 'Bring all of it back', 'Bring it back', 'Keep this text', 'Keep both'],
  ...['into the main line', 'Go to the main line'],
]
const COMMANDS = [
  ...['commit', 'push', 'pull', 'branch', 'branch switch main', 'resolve mine', 'swap', 'status --cloud'],
  ...['restore a.txt 1', 'restore --save 2', 'branch new apart', 'branch switch apart', 'branch merge apart'],
  ...['sparse-checkout --mode exclude --set b.txt', 'sparse-checkout --mode whole', 'ignore notes/c.md', 'tidy'],
]
const CUT_MS = 1500

/** What goes on at a desk, each by itself. */
const WORK: Record<string, (desk: Desk) => unknown> = {
  types: write,
  // The key may change what the page shows, so the button is looked for after it. One that is
  // absent or disabled is no failure; the trail then gets an empty text for it.
  async window({ window: { page } }) {
    const key = pick(world, KEYS)
    await page.press(key)
    const button = pick(world, BUTTONS)
    // The words go between single quotes into source that the page runs, so an entry of BUTTONS
    // must not hold an apostrophe.
    const pressed = await page.run(`(${pressButton})('${button}')`)
    const told = await page.run(`[...document.querySelectorAll('.note')].map(it => it.innerText)`)
    return [key, pressed ? button : '', told]
  },
  async terminal(desk) {
    const command = anyCommand(desk)
    return [command, await ended(desk.terminal.begin(command))]
  },
  /** A command is killed, or the cloud goes away for a moment. */
  async trouble(desk) {
    // All desks share the cloud, so just one of them may stop it; two would stop and start it in
    // each other's way.
    if (desk === desks[0]) {
      await cloud.kill()
      // Squaring favours short absences: a draw of 0.5 gives 375 ms, one of 0.9 gives 1215 ms.
      await wait(world.random() ** 2 * CUT_MS)
      await cloud.start()
      return 'the cloud was away'
    }
    const command = anyCommand(desk)
    const running = desk.terminal.begin(command)
    // Asked for before the pause, as the command may end by itself within it.
    const end = ended(running)
    await wait(world.random() * CUT_MS)
    killAll(running)
    return [command, await end]
  },
  // The line is on the disk before the hook hears of the edit, as with a tool that has done its
  // work.
  async agent(desk) {
    const { root } = desk.copy
    const path = write(desk, `${desk.copy.name}'s agent`)
    const edit = { session_id: 's', cwd: root, tool_name: 'Edit', tool_input: { file_path: join(root, path) } }
    return desk.terminal.quarn('hook claude-code PostToolUse', '.', {}, JSON.stringify(edit))
  },
}

/**
 * The folder goes right behind the verb: "restore a.txt 1" becomes restore, the quoted root, then
 * a.txt and 1.
 */
function anyCommand({ copy }: Desk): string {
  const [verb, ...words] = pick(world, COMMANDS).split(' ')
  return [verb, `"${copy.root}"`, ...words].join(' ')
}

/** Runs in the page. */
const pressButton = `words => {
  const found = [...document.querySelectorAll('button')].find(it => !it.disabled && it.innerText.includes(words))
  found?.click()
  return found !== undefined
}`

test('people, terminals and AI agents work on one project at once: no line is lost, and the windows tell how it stands', async () => {
  const work = async (desk: Desk, name: string) => {
    for (let step = 0; step < Number(VELLORAN_TEST_STEPS); step++) {
      await wait(world.random() * 1500)
      trail.add(`${desk.copy.name} ${name}`, await WORK[name]!(desk))
    }
  }
  // Within one work the steps follow each other, while the works overlap. Three desks with five
  // works of 8 steps make 120 deeds.
  await Promise.all(desks.flatMap(desk => Object.keys(WORK).map(name => work(desk, name))))
  const copies = desks.map(({ copy }) => copy)
  await agree({ copies }, trail)
  const kept = await keptLines(copies)
  const lost = [...written].filter(([line]) => !kept.has(line))
  expect(lost, trail.last(60)).toEqual([])
  for (const { copy, window } of desks) {
    // A question may still be open. Without one, Escape would lead out of the project.
    if (await window.page.run(`document.querySelector('dialog') !== null`)) await window.page.press('Escape')
    await window.page.press('End')
    await window.page.sees('Everything sent')
    // Copies of settled clashes, which no save takes, are still shown.
    if (![...filesHere(copy).keys()].some(path => path.includes('~'))) await window.page.sees('Everything is saved.')
  }
}, 3_600_000)

/** Every line that is in a folder or in a save. */
async function keptLines(copies: SharedCopy[]): Promise<Set<string>> {
  // This takes in what was set aside in the engine's folder, so a line moved there counts as kept.
  const kept = new Set(copies.flatMap(copy => [...everyFile(copy).values()].flat()))
  for (const copy of copies)
    await copy.does(async root => {
      // Going back from the tips of all branches also finds lines that a later save took out
      // again.
      for (const save of await savesBehind(root, [...(await branchTips(root)).values()].flat())) {
        // Reading the touched files is enough: a line in an untouched file turns up at the earlier
        // save that brought it. A deleted file has nothing to read at that save.
        const touched = await revisionFileSizes(root, save)
        if (!touched.ok) throw new Error(`${copy.name} cannot read ${save}: ${touched.error}`)
        for (const { path, change } of touched.files)
          if (change !== 'D') for (const line of await savedLines(copy, path, save)) kept.add(line)
      }
    })
  return kept
}
