/*
 * Runs quarn commands over and over with an engine that kills them at a later run each round, and
 * checks that a person's unsaved text outlives it. The folder is copied once before the loop and
 * put back at the start of each round, so rounds differ only in where they are cut. After the
 * kill, a command without that engine has to leave the text in its place, in a folder set aside,
 * or in a file beside it. A loop ends once its command finishes before the fatal run is reached.
 */
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readableText } from '../src/base/readable-text.ts'
import { startCloud } from './support/cloud.ts'
import { KELM } from './support/engine.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended } from './support/quarn.ts'
import { tempFolder } from './support/temp-folder.ts'

const cloud = await startCloud()

/** An engine that kills its command, with all that it started, when it is run for the so manieth time. */
function killingEngine(): { env: Record<string, string>; killAt(run: number): void; runs(): number } {
  const folder = tempFolder('engine')
  const runs = join(folder, 'runs')
  const killAt = (run: number) => {
    writeFileSync(runs, '')
    // Each run adds one line and then counts the lines, so the script knows which run it is. `kill
    // -9 0` hits the whole process group, so the command must run in a group of its own, or the
    // test runner would die with it. In the other runs the real engine takes the place of the
    // shell.
    const kill = `echo >>'${runs}'; [ "$(grep -c '' '${runs}')" -eq ${run} ] && kill -9 0`
    writeFileSync(join(folder, 'kelm'), `#!/bin/sh\n${kill}\nexec '${process.execPath}' '${KELM}' "$@"\n`, {
      mode: 0o755,
    })
  }
  const env = { VELLORAN_KELM_DIR: folder, VELLORAN_KELM_PIPE: '0', VELLORAN_KELM_DAEMON: '0' }
  // A run leaves a single newline, so the length of the file is the number of runs since `killAt`
  // last emptied it. `killAt` has to come first, as it creates the file.
  return { env, killAt, runs: () => readFileSync(runs, 'utf8').length }
}

const LINES = Array.from({ length: 30 }, (_, at) => `${at}\n`)
const EDITED = LINES.with(2, 'my morning\n').with(25, 'my evening\n').join('')

test.skipIf(process.platform === 'win32').each([
  ['going back past unsaved work', 'restore plans --save 1 --reset', 'a.txt'],
  ['an earlier text in place of an unsaved one', 'restore plans a.txt 1', 'a.txt'],
  ['a save that comes back', 'restore plans --save 1', 'b.txt'],
  ['a save of a few lines', 'commit plans -m morning', 'lines.txt'],
  ['a file that is shared no more', 'ignore plans b.txt', 'a.txt'],
  ['a merge of a branch that was not sent', 'branch plans merge draft', 'b.txt'],
])('killed in the middle, %s loses nothing, and the next command tells or heals', async (_, words, edited) => {
  const isMerge = words.includes('merge')
  const eva = atTerminal('Eva', isMerge ? cloud.account('Eva').env : {})
  const plans = join(eva.home, 'plans')
  for (const file of ['a.txt', 'b.txt']) writeAt(join(plans, file), 'one\n')
  writeAt(join(plans, 'lines.txt'), LINES.join(''))
  await eva.quarn('init plans')
  // Pushed before draft is made, so the later merge meets a branch that the cloud has not been
  // sent.
  if (isMerge) await eva.quarn('push plans')
  await eva.quarn('branch plans new draft')
  await eva.quarn('branch plans switch draft')
  writeAt(join(plans, 'draft.txt'), 'one\n')
  await eva.quarn('commit plans')
  await eva.quarn('branch plans switch main')
  writeAt(join(plans, 'a.txt'), 'two\n')
  writeAt(join(plans, '.quarnignore'), `${readableText(join(plans, '.quarnignore'))}\nprivate/\n`)
  writeAt(join(plans, 'private/diary.txt'), 'dear diary\n')
  await eva.quarn('commit plans')
  writeAt(join(plans, edited), EDITED)
  if (edited === 'lines.txt') await eva.quarn('add plans lines.txt --lines 1-5')
  const before = tempFolder('before')
  cpSync(plans, before, { recursive: true, preserveTimestamps: true })

  const engine = killingEngine()
  for (let at = 2; ; at += 4) {
    rmSync(plans, { recursive: true })
    cpSync(before, plans, { recursive: true, preserveTimestamps: true })
    engine.killAt(at)
    const killed = await ended(eva.begin(words, '.', engine.env))
    // The kill comes at run 2, 6, 10 and so on. With `at` 10 and 9 runs counted, the command came
    // through unhurt and no later round could cut it.
    if (engine.runs() < at) return
    const { out, err } = await ended(eva.begin('status plans'))
    // It may have come as far as telling what it set aside.
    const told = `${at}: ${killed.err}${out}${err}`
    const aside = /set aside at (\S+),/.exec(told)?.[1]
    expect(
      [plans, aside].some(folder => folder && readableText(join(folder, edited)) === EDITED),
      told,
    ).toBe(true)
    expect(readableText(join(plans, '.quarnignore')), told).toContain('private/')
    expect(out).toContain('on main, ')
    // What was half done is in no list of the person's own changes.
    expect([edited, aside && 'none']).toContain(/^ +[AMD] +(\S+)$/m.exec(out)?.[1] ?? 'none')
    expect(out.match(/^ +[AMD] /gm)?.length ?? 0, told).toBeLessThan(2)
  }
})

test.skipIf(process.platform === 'win32')(
  'killed in the middle, a save on an earlier one loses nothing typed into a version of a clash that is settled by now',
  async () => {
    const { env } = cloud.account('Ida')
    const [desk, laptop] = [atTerminal('Desk', env), atTerminal('Laptop', env)]
    const file = 'notes/a.txt'
    writeAt(join(desk.home, file), 'first\n')
    await desk.quarn('init notes')
    await desk.quarn('push notes')
    await laptop.quarn('clone notes --all --into .')
    // One after the other, so that the desk's text is already in the cloud when the laptop pushes
    // its own and the two clash.
    for (const [at, text] of [[desk, 'desk\n'] as const, [laptop, 'laptop\n'] as const]) {
      writeAt(join(at.home, file), text)
      await at.quarn('commit notes')
      await at.quarn('push notes --wait')
    }
    await desk.quarn('pull notes')
    await desk.quarn('resolve notes kept a.txt --project-relative')
    await desk.quarn('push notes --wait')
    await laptop.quarn('pull notes')
    await laptop.quarn('pull notes 3')
    const notes = join(laptop.home, 'notes')
    expect(readableText(join(notes, 'a.txt'))).toBe('laptop\n')
    writeAt(join(notes, 'a.txt'), 'typed\n')
    const before = tempFolder('before')
    cpSync(notes, before, { recursive: true, preserveTimestamps: true })

    const engine = killingEngine()
    for (let at = 2; ; at += 4) {
      rmSync(notes, { recursive: true })
      cpSync(before, notes, { recursive: true, preserveTimestamps: true })
      engine.killAt(at)
      await ended(laptop.begin('commit notes', '.', engine.env))
      // Taken before the second commit, which runs without the killing engine and adds nothing to
      // the count. The round that was not cut is checked like the others before the test ends.
      const isWhole = engine.runs() < at
      const { out, err } = await ended(laptop.begin('commit notes'))
      const beside = readdirSync(notes).filter(name => name.startsWith('a~'))
      const texts = beside.map(name => readableText(join(notes, name)))
      expect(texts, `${at}: ${out}${err}`).toContain('typed\n')
      if (isWhole) return
    }
  },
)
