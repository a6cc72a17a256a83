/*
 * Lets two copies of a project edit, move, send, tag, settle and post in random order while a
 * process of its own keeps asking for the news in a third. The asker prints one answer per line,
 * each question carrying on from the cursor before it. When the steps are done it is told to end,
 * its output is parsed, and the whole chain of answers is compared with the vault, the engine and
 * the third copy's clash record. Posts are the exception: the test itself remembers their ids as
 * they are made.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { vaultGet } from '../src/vault/cloud/vault-requests.ts'
import { readSuperposed } from '../src/vault/copy/clashes/beside/superposition-record.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import { SETTLE_CHOICES } from '../src/vault/copy/clashes/settle-choice.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { repoIdAt } from '../src/vault/engine/vault-paths.ts'
import { versionDiffQuiet } from '../src/vault/history/version-diff.ts'
import { startVault } from '../src/vault/start.ts'
import { setProjectTags } from '../src/vault/tags/put-tags.ts'
import type { TagChanges } from '../src/vault/tags/tag-records.ts'
import type { ProjectNews } from '../src/vault/team/since.ts'
import { threadWrite } from '../src/vault/team/thread-write.ts'
import { filesHere, pick, randomFrom } from './random-copies/world.ts'
import { startCloud } from './support/cloud.ts'
import { compileModule, startModule } from './support/module-process.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, teamProject } from './support/shared-project.ts'

/** The long run of `npm run bench -- random-news` says what to do; by itself this is a short one. */
const { VELLORAN_TEST_SEED = '3', VELLORAN_TEST_STEPS = '40' } = process.env

/**
 * Added to the eight names of NEWS_DEEDS, these make 13 entries: edit and send come up 3 times in
 * 13, pull 2 times, the others once.
 */
const OFTEN: DeedName[] = ['edit', 'edit', 'send', 'send', 'pull']

/** Asks for the news again and again, each time with the cursor of the last answer, and once more when it is to end. */
const ASKER = `
  import { setTimeout as wait } from 'node:timers/promises'
  import { startVault } from './src/vault/start.ts'
  import { projectSince } from './src/vault/team/since.ts'
  startVault()
  let ending = false
  process.on('SIGTERM', () => (ending = true))
  let cursor
  for (let last = false; !last; ) {
    last = ending
    const news = await projectSince(process.argv[2], { cursor })
    console.log(JSON.stringify(news))
    cursor = news.cursor ?? cursor
    await wait(Math.random() ** 2 * 1000)
  }
  process.exit()
`

const cloud = await startCloud()

beforeAll(() => {
  // The environment comes first, since the vault is started in it and the copies are made after
  // it.
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('the news that somebody asks for at random moments tell everything that happened, and each thing once', async () => {
  const seed = Number(VELLORAN_TEST_SEED)
  const said: Said = { random: randomFrom(seed), lines: 0, posts: [] }
  const files = { 'a.txt': 'start\n', 'b.txt': 'start\n', 'notes/c.md': 'start\n' }
  const [carol, ...writers] = (await teamProject(cloud, 'News', files, 'Carol', 'Ann', 'Bob')).toReversed()
  // A board that tells little at once has more to tell each time.
  await cloud.switches({ boardPage: 2 })
  // With a process of its own the asker does not wait for the deeds, so a question can fall into
  // the middle of one.
  const asker = startModule(compileModule(ASKER), [carol!.root], carol!.env)
  // Gathered whole and split into lines at the end, because a chunk may stop in the middle of an
  // answer.
  let out = ''
  asker.stdout!.on('data', chunk => (out += chunk))
  const names = [...(Object.keys(NEWS_DEEDS) as DeedName[]), ...OFTEN]
  const trail: string[] = []
  try {
    // The first answer starts where the copy last met the vault, which each pull before it would move on.
    await Promise.race([once(asker.stdout!, 'data'), once(asker, 'close')])
    for (let step = 0; step < Number(VELLORAN_TEST_STEPS); step++) {
      const copy = pick(said, writers)
      const name = pick(said, names)
      if (said.random() < 0.1) await cloud.switches({ pushes: { times: 1, whenBehind: 'later' } })
      // What a deed answers is noted and not judged: a refused push or a move that came to nothing
      // belongs to the play. Just a thrown error ends the run.
      trail.push(`${step} ${copy.name} ${name} ${JSON.stringify(await copy.does(() => NEWS_DEEDS[name](said, copy)))}`)
      // The asking copy moves on too now and then, so its questions meet it both behind the vault
      // and freshly pulled.
      if (said.random() < 0.1) trail.push(`Carol pulls ${JSON.stringify(await carol!.does(syncNow))}`)
    }
    // The final answer has to tell all posts that are left, since checkNews wants the full list;
    // with pages of 2 some could remain untold.
    await cloud.switches({ boardPage: 200 })
    // The asker notes the signal, asks once more and then leaves its loop. That last question
    // begins after every deed has ended.
    asker.kill('SIGTERM')
    // A process is closed when its output has ended too, so the last answer is complete in the
    // text by then.
    await once(asker, 'close')
    const answers = out
      .split('\n')
      .filter(Boolean)
      .map(line => JSON.parse(line) as ProjectNews)
    // Comes before the other checks, which read lists and positions out of each answer.
    expect(answers.filter(({ ok }) => !ok)).toEqual([])
    // The clash record and the compared saves are read in this copy, so it has to catch up with
    // the vault first.
    expect(await carol!.does(syncNow)).toMatchObject({ ok: true })
    await carol!.does(root => checkNews(root, answers, said.posts))
    if (process.env.VELLORAN_TEST_SEED) console.log(`seed ${seed}: ${JSON.stringify(countsOf(answers))}`)
  } catch (error) {
    // The seed and the trail, each step cut to 300 characters, make the message; the error itself
    // stays attached as the cause.
    throw new Error(`seed ${seed}:\n${trail.map(step => step.slice(0, 300)).join('\n')}`, { cause: error })
  } finally {
    // After a failure the asker may still be running. Where it has ended already, this does
    // nothing.
    asker.kill('SIGKILL')
  }
}, 3_600_000)

/**
 * Adds up over the answers without sorting out repeats: a file named in three answers counts as
 * three.
 */
function countsOf(answers: ProjectNews[]): Record<string, number> {
  const sum = (count: (news: ProjectNews) => number) => answers.reduce((total, news) => total + count(news), 0)
  return {
    answers: answers.length,
    saves: sum(({ saves }) => saves.length),
    files: sum(({ files }) => files.length),
    tags: sum(({ tags }) => tags.length),
    posts: sum(({ threads }) => threads.entries.length),
    opened: sum(({ superpositions }) => superpositions.opened.length),
    settled: sum(({ superpositions }) => superpositions.settled.length),
  }
}

/** What the news are to tell of, beside what the vault itself remembers. */
type Said = { random: () => number; lines: number; posts: string[] }
type Deed = (said: Said, copy: SharedCopy) => Promise<unknown> | unknown

const WORDS = ['draft', 'urgent', 'status:open', 'status:done', 'reviewed']

const NEWS_DEEDS = {
  // The name uses the count before it goes up, the text the count after: at 7 the file may be
  // new-7.txt and the line ends in 8.
  edit(said, copy) {
    const path = pick(said, [...filesOf(copy), `new-${said.lines}.txt`])
    copy.write(path, `${copy.name} ${++said.lines}\n`)
    return path
  },
  // The path may be the stand-by name from filesOf with no file behind it; with force that is no
  // error.
  remove(said, copy) {
    const path = pick(said, filesOf(copy))
    rmSync(join(copy.root, path), { force: true })
    return path
  },
  // Gives up when the source is gone or the target is taken, since a rename could replace another
  // file. That covers a move to where the file already lies, such as a.txt with the empty folder.
  move(said, copy) {
    const path = pick(said, filesOf(copy))
    const target = join(pick(said, ['', 'notes', 'moved']), basename(path))
    if (!existsSync(join(copy.root, path)) || existsSync(join(copy.root, target))) return undefined
    mkdirSync(dirname(join(copy.root, target)), { recursive: true })
    renameSync(join(copy.root, path), join(copy.root, target))
    return `${path} -> ${target}`
  },
  // The push follows whatever the save answered, so saves that an earlier push left behind get
  // another try.
  async send(_, { root }) {
    return [await saveNow(root, 'a save', { all: true, yes: true }), await pushNow(root)]
  },
  pull: (_, { root }) => syncNow(root),
  settle: (said, { root }) => settleSuperposition(root, [], pick(said, SETTLE_CHOICES), { confirm: true }),
  // The draws are independent: both paths can be the same file, and one word can stand in both
  // lists. The second path can also be a folder.
  tag(said, copy) {
    const paths = [pick(said, filesOf(copy)), pick(said, [...filesOf(copy), 'notes'])]
    return setProjectTags(copy.root, paths, [pick(said, WORDS)], [pick(said, WORDS)], { person: true })
  },
  // Ids are kept in the order of posting, which checkNews compares as well. A refused post uses up
  // its number but leaves no id.
  async post(said, copy) {
    const target = pick(said, [{}, { project: true }, { path: pick(said, filesOf(copy)) }])
    const written = await threadWrite(copy.root, target, `${copy.name} says ${++said.lines}`, { person: true })
    if (written.ok) said.posts.push(written.id)
    return written
  },
} satisfies Record<string, Deed>

/**
 * The keys stay exact because the object is checked with satisfies, so a misspelt name in OFTEN
 * does not compile.
 */
type DeedName = keyof typeof NEWS_DEEDS

/**
 * Hands back at least one path, as pick would answer undefined for an empty list. The stand-by
 * name need not exist in the folder.
 */
function filesOf(copy: SharedCopy): string[] {
  const own = [...filesHere(copy).keys()].filter(path => !path.startsWith('.'))
  return own.length > 0 ? own : ['a.txt']
}

/** Every answer begins where the one before ended, and together they tell each thing that happened once. */
async function checkNews(root: string, answers: ProjectNews[], posts: string[]): Promise<void> {
  // A gap between two answers could hide a change, and an overlap could tell it twice. The first
  // answer has nothing before it to match.
  for (const [index, { since }] of answers.entries()) if (index > 0) expect(since).toEqual(answers[index - 1]!.now)
  await checkSaves(root, answers)
  await checkFiles(root, answers)
  await checkTags(root, answers)
  checkClashes(root, answers)
  const told = answers.flatMap(({ threads }) => threads.entries.map(({ entry }) => entry.id))
  // Comparing the plain lists catches a missing, a repeated and a misplaced post alike.
  expect(told).toEqual(posts)
}

/**
 * Asks the vault directly, so the expected values do not come from the news themselves. The
 * element type fits nothing on purpose of use: callers cast to what their route gives.
 */
async function asked(root: string, route: string): Promise<Record<string, never[]>> {
  return JSON.parse((await vaultGet(repoIdAt(root)!, route)).text)
}

async function checkSaves(root: string, answers: ProjectNews[]): Promise<void> {
  const { branch, since } = answers[0]!
  const items = (await asked(root, `history?branch=${branch}&limit=1000`)).items as unknown as { signature: string }[]
  const line = items.map(({ signature }) => signature)
  // Each answer lists its newest save first, so it is turned round before joining. With a history
  // of s5, s4, s3, s2 and a start at s3, answers of s4 and then s5 match the expected s4, s5.
  const told = answers.flatMap(({ saves }) => saves.map(({ signature }) => signature).reverse())
  expect(told).toEqual(line.slice(0, line.indexOf(since.revision)).reverse())
}

/** The engine compares the two saves by itself. */
async function checkFiles(root: string, answers: ProjectNews[]): Promise<void> {
  for (const { since, now, files } of answers) {
    // Without a step from one save to another no file may be told, and there is nothing to
    // compare.
    if (since.revision === now.revision) {
      expect(files).toEqual([])
      continue
    }
    const diff = await versionDiffQuiet(root, since.revision, now.revision)
    if (!diff.ok) throw new Error(diff.error)
    // A moved file counts under both its names, so the news must tell the old path as well as the
    // new.
    const differ = diff.files.flatMap(({ path, fromPath }) => (fromPath ? [path, fromPath] : [path]))
    const isOwn = (path: string) => !path.startsWith('.')
    // Sets and sorting leave order and repeats within one answer out of the comparison; paths that
    // start with a dot are dropped on both sides.
    expect([...new Set(files.map(({ path }) => path))].filter(isOwn).sort()).toEqual(
      [...new Set(differ)].filter(isOwn).sort(),
    )
  }
}

async function checkTags(root: string, answers: ProjectNews[]): Promise<void> {
  const after = async (version: number) => (await asked(root, `tags?since=${version}`)).changes as TagChanges
  for (const { since, now, tags } of answers) {
    const changes = await after(since.tags)
    // The vault gives changes since a version without an upper end, so the later ones are cut off
    // the tail: 5 since the start and 2 since the end leave the first 3. This relies on the oldest
    // coming first.
    const between = changes.slice(0, changes.length - (await after(now.tags)).length)
    // A later change of the same key replaces the earlier one, so just the final tags are
    // expected. A change without a value stands for no tags.
    const last = new Map(between.map(([key, value]) => [key, value?.tags ?? []]))
    const told = tags.map(({ kind, id, path, tags }) => [`${kind}/${id ?? path.toLowerCase()}`, tags] as const)
    // Counted before the list becomes a map, which would swallow a key told twice.
    expect(told).toHaveLength(last.size)
    expect(new Map(told)).toEqual(last)
  }
}

function checkClashes(root: string, answers: ProjectNews[]): void {
  const open = new Set<string>()
  // Opened paths are entered before settled ones are taken out, so a clash that came and went
  // within one answer passes, and so does one opened again after it was settled.
  for (const { superpositions } of answers) {
    for (const path of superpositions.opened) {
      expect(open.has(path), `${path} is opened twice`).toBe(false)
      open.add(path)
    }
    for (const path of superpositions.settled) expect(open.delete(path), `${path} was not open`).toBe(true)
  }
  expect([...open].sort()).toEqual(Object.keys(readSuperposed(root).paths).sort())
}
