// A project of very many small files beside Git: a clone, one edit seen and saved, and a pull of each hundredth. `npm run bench -- large-project=100000`
import { execFileSync } from 'node:child_process'
import { appendFileSync, cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { GIT_ENV } from './support/git-env.mjs'
import { median } from './support/median.mjs'
import { personAt, share, withCloud } from './support/people.mjs'
import { timed } from './support/timed.mjs'

const MOST_TIMES = { clone: 2, status: 1.5, commit: 1.5, pull: 2 }
/** For these many files the aims are meant: with fewer, the start of Node.js weighs more than they do. */
const AIMED_FILES = 100_000
const ROUNDS = 5

export default async function largeProject(files = 10_000) {
  await withCloud(async cloud => {
    const { folder } = cloud
    const [ann, bob] = ['Ann', 'Bob'].map(name => personAt(cloud, name))
    const git = join(folder, 'git')
    const big = join(ann.home, 'big')
    fill(big, files)
    cpSync(big, git, { recursive: true })
    const gitIn = (cwd, ...args) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd, env: GIT_ENV })
    const byGit = (...args) => gitIn(git, ...args)
    byGit('init', '-q')
    byGit('add', '-A')
    byGit('commit', '-qm', 'all')
    ann.quarn('init', 'big')
    ann.quarn('push', 'big')
    share(cloud, ann, bob)

    const times = { clone: [], status: [], commit: [], pull: [] }
    // Times ours first and then Git's, and keeps both as a pair; the medians below pick a side by
    // that order.
    const compare = (what, ours, theirs) => times[what].push([timed(ours), timed(theirs)])
    const again = join(folder, 'again')
    compare(
      'clone',
      () => bob.quarn('clone', 'big', '--into', '.', '--all'),
      () => byGit('clone', '-q', `file://${git}`, again),
    )
    // Both look at every file once, and then know it.
    ann.quarn('status', 'big')
    byGit('status')
    for (let round = 0; round < ROUNDS; round++) {
      // The rounds edit files 0, 60, 120, 180 and 240, each in another folder, so the project
      // needs more than 240 files.
      for (const place of [big, git]) appendFileSync(join(place, fileOf(round * 60)), `edit ${round}\n`)
      compare(
        'status',
        () => ann.quarn('status', 'big'),
        () => byGit('status'),
      )
      compare(
        'commit',
        () => ann.quarn('commit', 'big', '-m', 'one edit'),
        () => byGit('commit', '-qam', 'one edit'),
      )
    }
    for (let round = 0; round < ROUNDS; round++) {
      // With 10,000 files each round changes 100 of them: the first takes 0, 100, 200 and so on,
      // the second 1, 101, 201.
      for (let n = round; n < files; n += 100)
        for (const place of [big, git]) appendFileSync(join(place, fileOf(n)), `pulled ${round}\n`)
      // Commits and push stay outside the timing. Git's clone pulls straight from the folder
      // `git`, so its side has nothing to push.
      byGit('commit', '-qam', 'many edits')
      ann.quarn('commit', 'big', '-m', 'many edits')
      ann.quarn('push', 'big', '--wait')
      compare(
        'pull',
        () => bob.quarn('pull', 'big'),
        () => gitIn(again, 'pull', '-q'),
      )
    }

    const start = timed(() => execFileSync(process.execPath, ['-e', '0']))
    console.log(`${files} small files, medians, beside ${seconds(start)} for Node.js alone:`)
    const slow = Object.keys(times).filter(what => {
      const [ours, theirs] = [0, 1].map(side => median(times[what].map(pair => pair[side])))
      // Within this callback the ratio hides the imported `share`. 3 s beside 2 s gives 1.5, which
      // still passes for status, since just a larger ratio counts as slow.
      const share = ours / theirs
      const aim = `aim: ${MOST_TIMES[what]} times`
      console.log(`  ${what.padEnd(7)} ${seconds(ours)}, git ${seconds(theirs)}: ${share.toFixed(1)} times (${aim})`)
      return share > MOST_TIMES[what]
    })
    if (files >= AIMED_FILES && slow.length > 0) throw new Error(`slower than wanted: ${slow.join(', ')}`)
  })
}

/**
 * Puts 50 files in a folder and 20 folders in an area: 1234 becomes `area 1/part 4/1234.txt`, as
 * 24 % 20 is 4.
 */
function fileOf(n) {
  return join(`area ${Math.floor(n / 1000)}`, `part ${Math.floor(n / 50) % 20}`, `${n}.txt`)
}

function fill(folder, files) {
  for (let n = 0; n < files; n++) {
    const file = join(folder, fileOf(n))
    // The first file of each 50 makes their folder, so the numbers must be written in rising
    // order.
    if (n % 50 === 0) mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, `file number ${n}\n`.repeat(1 + (n % 20)))
  }
}

function seconds(ms) {
  return `${(ms / 1000).toFixed(2)} s`
}
