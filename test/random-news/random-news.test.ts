/*
 * Lets a separate process ask for the news of one copy while other copies make random changes,
 * then checks all its answers together. That process writes one JSON line per answer, and the test
 * parses the gathered output only after it has closed. Deeds run one after another, while the
 * questions come at times of their own. Finished deeds leave a line in a trail, which the error
 * shows beside the seed if something fails.
 */
import { once } from 'node:events'
import { beforeAll, expect, test } from 'vitest'
import { syncNow } from '../../src/vault/copy/moves/pull.ts'
import { startVault } from '../../src/vault/start.ts'
import type { ProjectNews } from '../../src/vault/team/since.ts'
import { pick, randomFrom } from '../random-copies/world.ts'
import { startCloud } from '../support/cloud.ts'
import { compileModule, startModule } from '../support/module-process.ts'
import { RESIDENT_ENGINE } from '../support/real-copy.ts'
import { teamProject } from '../support/shared-project.ts'
import { checkNews } from './news-checks.ts'
import { type DeedName, NEWS_DEEDS, type Said } from './news-deeds.ts'

/** The long run of `npm run bench -- random-news` says what to do; by itself this is a short one. */
const { VELLORAN_TEST_SEED = '3', VELLORAN_TEST_STEPS = '40' } = process.env

/**
 * Added to the eight deeds, these make thirteen entries: edit and send stand there three times,
 * pull twice and the others once.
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
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('the news that somebody asks for at random moments tell everything that happened, and each thing once', async () => {
  const seed = Number(VELLORAN_TEST_SEED)
  const said: Said = { random: randomFrom(seed), lines: 0, posts: [] }
  const files = { 'a.txt': 'start\n', 'b.txt': 'start\n', 'notes/c.md': 'start\n' }
  // The last copy that comes back is the one whose news is asked for; the others do the deeds.
  const [carol, ...writers] = (await teamProject(cloud, 'News', files, 'Carol', 'Ann', 'Bob')).toReversed()
  // A board that tells little at once has more to tell each time.
  await cloud.switches({ boardPage: 2 })
  const asker = startModule(compileModule(ASKER), [carol!.root], carol!.env)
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
      // The line is added once the deed is done, so a deed that throws is known by the error's
      // cause and not by the trail.
      trail.push(`${step} ${copy.name} ${name} ${JSON.stringify(await copy.does(() => NEWS_DEEDS[name](said, copy)))}`)
      if (said.random() < 0.1) trail.push(`Carol pulls ${JSON.stringify(await carol!.does(syncNow))}`)
    }
    await cloud.switches({ boardPage: 200 })
    // SIGTERM only sets a flag in the asker, which then makes one more round, with the larger page
    // in force, before it exits. `close` comes after its output has ended, so `out` is whole.
    asker.kill('SIGTERM')
    await once(asker, 'close')
    const answers = out
      .split('\n')
      .filter(Boolean)
      .map(line => JSON.parse(line) as ProjectNews)
    expect(answers.filter(({ ok }) => !ok)).toEqual([])
    // What came after her last pull has to be in her copy before the answers are held against it.
    expect(await carol!.does(syncNow)).toMatchObject({ ok: true })
    await carol!.does(root => checkNews(root, answers, said.posts))
    if (process.env.VELLORAN_TEST_SEED) console.log(`seed ${seed}: ${JSON.stringify(countsOf(answers))}`)
  } catch (error) {
    throw new Error(`seed ${seed}:\n${trail.map(step => step.slice(0, 300)).join('\n')}`, { cause: error })
  } finally {
    // Does nothing after a normal end; after a failure it keeps the asker from running on.
    asker.kill('SIGKILL')
  }
}, 3_600_000)

/**
 * Adds up over the answers: two that tell of 2 and 3 saves give 5, and a save told twice counts
 * twice.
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
