// The engine beside git on the same files, and beside the bare runtime's start.
import { execFileSync, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { GIT_ENV } from './support/git-env.mjs'
import { inFolder, KELM } from './support/in-folder.mjs'
import { timed } from './support/timed.mjs'

export default async function kelm() {
  await inFolder(async folder => {
    const [ours, git, small] = ['kelm', 'git', 'small'].map(name => join(folder, name))
    // 100 folders of 100 files make the 10,000 of the headings, and 2 of 10 make the 20.
    fill(ours, 100, 100)
    fill(small, 2, 10)
    // Copied before either repository is made, so both sides get the same bytes and git does not
    // find the engine's own files among them.
    cpSync(ours, git, { recursive: true })
    run(git, 'git', 'init', '-q')
    for (const copy of [ours, small]) run(copy, KELM, 'repository', 'create', 'velloran://127.0.0.1/bench')

    // Timed once, not as the best of several, because a second commit would find nothing left to
    // do.
    const byGit = timed(() => {
      run(git, 'git', 'add', '-A')
      run(git, 'git', '-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-qm', 'all')
    })
    const byKelm = timed(() => save(ours))
    // Not timed, but needed: the small copy is asked for its status below and should have no
    // unsaved files by then.
    save(small)
    compare('10,000 files of 4 KB: stage and commit', byKelm, 'git add, git commit', byGit, 2)

    // From here on both large copies are committed and stay as they are, which the word
    // "unchanged" relies on.
    const gitStatus = best(20, () => timed(() => run(git, 'git', 'status')))
    const status = await resident(ours, 'status')
    const diff = await resident(ours, 'diff')
    compare('10,000 unchanged files: a resident status', status, 'git status', gitStatus, 3)
    compare('10,000 unchanged files: a resident diff', diff, 'git status', gitStatus, 3)
    // Here the other side is a fixed 5 ms with a factor of 1, which makes it a plain limit: 4 ms
    // print as 0.80 times.
    compare('20 files: a resident status', await resident(small, 'status'), 'wanted', 5, 1)
    const bare = best(10, () => timed(() => run(small, process.execPath, '-e', '0')))
    const start = best(10, () => timed(() => run(small, KELM, '--offline', 'status')))
    compare('20 files: a status of its own process', start, 'an empty program', bare, 1.5)
  })
}

function fill(folder, folders, files) {
  for (let below = 0; below < folders; below++) {
    mkdirSync(join(folder, `part-${below}`), { recursive: true })
    // Random content can be neither compressed nor shared between files, so both programs have to
    // store all of it.
    for (let file = 0; file < files; file++)
      writeFileSync(join(folder, `part-${below}`, `${file}.dat`), randomBytes(4096))
  }
}

function save(copy) {
  run(copy, KELM, '--offline', 'stage', '.', '--scan')
  run(copy, KELM, '--offline', 'commit', 'all')
}

/** The best of 20 answers, in ms: what a person feels once the engine is at work. */
async function resident(copy, verb) {
  const engine = spawn(process.execPath, [KELM, '--json', '-P', 'service', 'run', '--stdio'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const lines = createInterface({ input: engine.stdout })[Symbol.asyncIterator]()
  // The engine speaks a first line by itself. Waiting for it keeps the start of the engine out of
  // the first time.
  await lines.next()
  const times = []
  for (let asked = 0; asked < 20; asked++) {
    const started = performance.now()
    engine.stdin.write(`${JSON.stringify({ argv: ['--offline', '--json', verb], cwd: copy })}\n`)
    // Reads on past the lines of the answer to the one that ends it. If the engine dies, `value`
    // is undefined and the call throws, so the loop cannot spin forever.
    while (!(await lines.next()).value.includes('kelmStdioDone'));
    times.push(performance.now() - started)
  }
  engine.stdin.end()
  return Math.min(...times)
}

function run(cwd, program, ...args) {
  const env = program === 'git' ? GIT_ENV : process.env
  // Output is caught so that it does not fill the terminal, while errors still show there. A
  // program that ends with an error throws and stops the benchmark.
  execFileSync(program, args, { cwd, env, stdio: ['ignore', 'pipe', 'inherit'] })
}

function best(times, measure) {
  // The least time is the one that other work on the machine disturbed least. `times` must be at
  // least 1, as Math.min of nothing is Infinity.
  return Math.min(...Array.from({ length: times }, measure))
}

function compare(what, ours, other, theirs, most) {
  // With 30 ms of ours against 20 ms and a factor of 2, the share is 1.50 and the verdict 'as
  // wanted'. A share above the factor changes the words and does not throw.
  const share = ours / theirs
  const verdict = share <= most ? 'as wanted' : `more than the ${most} wanted`
  console.log(
    `${what}: ${ours.toFixed(1)} ms; ${other}: ${theirs.toFixed(1)} ms (${share.toFixed(2)} times, ${verdict})`,
  )
}
