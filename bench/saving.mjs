// What saving costs beside the plain tools: the engine by hand, `git merge-file`, and the npm package `ignore`.
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findingsOf } from './support/findings.mjs'
import { GIT_ENV } from './support/git-env.mjs'
import { inFolder, KELM } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

export default async function saving() {
  await inFolder(async (folder, compile) => {
    // The same file serves twice: it is imported here for its two functions, and `savingFiles`
    // runs it as a process of its own. It saves only when it is the program that was started, so
    // the import saves nothing.
    const program = await compile(SAVING)
    const { diff3Merge, ignoreTest } = await import(pathToFileURL(program))
    const costs = [await merging(folder, diff3Merge), await testingPaths(ignoreTest), savingFiles(folder, program)]
    // Judged only after all three have printed their times. A comparison that could not be made is
    // `undefined` and passes. With `most` at 1.15, 1,000 ms for the other way allow 1,150 ms for
    // ours.
    const tooMuch = costs.filter(cost => cost && cost.ours > cost.other * cost.most)
    if (tooMuch.length > 0) throw new Error(`slower than wanted: ${tooMuch.map(cost => cost.what).join(', ')}`)
  })
}

/** Two texts of 20,000 lines with 200 changes each, merged over their base. */
async function merging(folder, diff3Merge) {
  const random = seeded(11)
  const base = Array.from(
    { length: 20_000 },
    (_, line) => `  const value${line % 700} = read(${line}) // ${line * 7919}\n`,
  )
  const changed = side => {
    const lines = [...base]
    // `n % 3` lines give way to one new line: 0 inserts, 1 replaces, 2 turns two lines into one.
    // Both sides draw from the same `random`, so the second goes on in the sequence where the
    // first stopped.
    for (let n = 0; n < 200; n++) lines.splice(Math.floor(random() * lines.length), n % 3, `${side} ${n}\n`)
    return lines.join('')
  }
  const texts = { base: base.join(''), ours: changed('ours'), theirs: changed('theirs') }
  const files = Object.fromEntries(Object.keys(texts).map(name => [name, join(folder, name)]))
  for (const [name, file] of Object.entries(files)) writeFileSync(file, texts[name])
  const labels = { ours: 'ours', base: 'base', theirs: 'theirs' }
  // `-p` prints the merge instead of writing it over `files.ours`, so every round merges the same
  // texts.
  const args = ['merge-file', '-p', '-q', '--diff3', files.ours, files.base, files.theirs]
  const git = () => {
    try {
      execFileSync('git', args, { env: GIT_ENV, maxBuffer: 1e9, stdio: 'pipe' })
    } catch (error) {
      // Git ends with the number of conflicts, at most 127, so 1 to 127 is a finished merge.
      // Higher codes, and the null of a process that was killed or could not start, are real
      // failures.
      if (!(error.status > 0 && error.status < 128)) throw error
    }
  }
  const [ours, other] = await sideBySide(30, () => diff3Merge(texts.base, texts.ours, texts.theirs, labels), git)
  return compare('a merge of 20,000 lines with 200 changes on each side', ours, 'git merge-file', other, 1)
}

/** Whether 100,000 paths are never shared, by 200 rules. */
async function testingPaths(ignoreTest) {
  const random = seeded(5)
  const pick = list => list[Math.floor(random() * list.length)]
  const name = () => pick(['src', 'lib', 'docs', 'build', 'assets', 'images', 'fonts', 'tools', 'api', 'view', 'media'])
  const end = () => pick(['ts', 'css', 'html', 'md', 'json', 'png', 'svg', 'txt', 'log', 'bak', 'map'])
  const shapes = [
    n => `${name()}${n}`,
    n => `${name()}${n}/`,
    n => `*.${end()}${n % 16 ? n : ''}`,
    () => `/${name()}/${name()}`,
    n => `${name()}${n}*`,
    n => `/${name()}/**/*.${end()}${n}`,
    () => `!${name()}.${end()}`,
    n => `**/${name()}/*.tmp${n}`,
  ]
  // Each of the eight shapes makes 25 of the rules.
  const rules = Array.from({ length: 200 }, (_, n) => shapes[n % shapes.length](n))
  // 5,000 folders of 20 files each make the 100,000 paths; a folder lies one to five names deep.
  const paths = Array.from({ length: 5000 }, () => {
    const folder = Array.from({ length: 1 + Math.floor(random() * 5) }, name).join('/')
    return Array.from({ length: 20 }, (_, n) => `${folder}/${name()}${n}.${end()}`)
  }).flat()
  let ignore
  try {
    // Loaded only here, so that a missing package costs this one comparison and not the whole
    // module.
    ignore = createRequire(import.meta.url)('ignore')
  } catch {
    console.log('the package `ignore` is not installed: nothing to compare the never-share test with')
    return undefined
  }
  const count = test => paths.reduce((sum, path) => sum + (test(path) ? 1 : 0), 0)
  const [ours, other] = await sideBySide(
    5,
    () => {
      // Reading the rules is timed along with the testing, on both sides.
      const test = ignoreTest(rules)
      return count(path => test(path, false))
    },
    () => {
      const list = ignore().add(rules)
      return count(path => list.ignores(path))
    },
  )
  return compare('a never-share test of 100,000 paths by 200 rules', ours, 'the package ignore', other, 1)
}

/** A save of 10,000 changed files, beside the same engine runs made by hand. */
function savingFiles(folder, program) {
  const env = {
    ...process.env,
    HOME: folder,
    XDG_DATA_HOME: folder,
    VELLORAN_USER_DATA: folder,
    VELLORAN_SAVE_AS: 'Ann',
    VELLORAN_KELM_DIR: dirname(KELM),
    VELLORAN_KELM_RESIDENT: '0',
    VELLORAN_KELM_PIPE: '0',
    VELLORAN_KELM_DAEMON: '0',
  }
  const mine = manyFiles(folder, 'saved', env)
  const other = manyFiles(folder, 'by-hand', env)
  const times = { ours: [], other: [] }
  for (let round = 0; round < 5; round++) {
    // Both are changed before either clock starts. The setup wrote round -1, so each round from 0
    // to 4 gives all 10,000 files a text they did not have before.
    for (const project of [mine, other]) project.change(round)
    // The program takes its own time, from after `startVault` to the end of `saveNow`; by hand,
    // the starts of three processes count too.
    times.ours.push(findingsOf(program, [mine.root], env))
    const start = performance.now()
    for (const args of RUNS_OF_A_SAVE) other.kelm(...args)
    times.other.push(performance.now() - start)
  }
  return compare('a save of 10,000 changed files', median(times.ours), 'the engine by hand', median(times.other), 1.15)
}

const RUNS_OF_A_SAVE = [['stage', '.', '--scan'], ['status'], ['--identity', 'Ann', 'commit', 'saved by you']]

function manyFiles(folder, name, env) {
  const root = join(folder, name)
  mkdirSync(root)
  const kelm = (...args) =>
    execFileSync(KELM, ['--offline', '--non-interactive', ...args], { cwd: root, env, maxBuffer: 1e9, stdio: 'pipe' })
  const change = round => {
    for (let n = 0; n < 10_000; n++) {
      const path = join(root, `folder${n % 100}`)
      // The first 100 files fall into 100 different folders, so the later ones find theirs: file
      // 123 goes to `folder23`, which was made for file 23.
      if (n < 100) mkdirSync(path, { recursive: true })
      writeFileSync(join(path, `file${n}.txt`), `round ${round} of file ${n}\n`.repeat(100))
    }
  }
  kelm('repository', 'create', `vellorans://vault.velloran.example/${name}`)
  // All files are saved once here, so that the measured saves meet changed files and not new ones.
  change(-1)
  kelm('stage', '.', '--scan')
  kelm('commit', 'first')
  return { root, kelm, change }
}

/** Alternates the two, so that what else the machine does weighs on both alike; answers the medians. */
async function sideBySide(rounds, ours, other) {
  const times = [[], []]
  for (let round = 0; round < rounds; round++) {
    for (const [index, run] of [ours, other].entries()) {
      const start = performance.now()
      // `await` lets a plain function and an async one be timed by the same loop.
      await run()
      times[index].push(performance.now() - start)
    }
  }
  return times.map(median)
}

function compare(what, ours, name, other, most) {
  console.log(`${what}: ${ours.toFixed(1)} ms; ${name}: ${other.toFixed(1)} ms`)
  return { what, ours, other, most }
}

function seeded(seed) {
  let state = seed
  return () => {
    // The product stays below 2 ** 53 and is therefore exact. From seed 5 the first state is
    // 241,355 and the first number about 0.00011. A seed of 0 would stay 0 forever.
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
}

/** The functions under measure as one module; called with a project's folder it saves it and prints how long that took. */
const SAVING = `
  export { diff3Merge } from './src/vault/rules/three-way-merge.ts'
  export { ignoreTest } from './src/vault/rules/never-share-rules.ts'
  import { saveNow } from './src/vault/copy/saves/asked-saves.ts'
  import { startVault } from './src/vault/start.ts'
  const project = process.argv[1] === import.meta.filename && process.argv[2]
  if (project) {
    startVault()
    const start = performance.now()
    const result = await saveNow(project)
    if (!result.saved) throw new Error(JSON.stringify(result))
    console.log(performance.now() - start)
    process.exit()
  }`
