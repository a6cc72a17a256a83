/*
 * Follows two people through one long test in which they share a project through the cloud. Each
 * has a home with a `pump` folder of their own: `write`, `read` and `has` touch the files there
 * directly, as an editor would, and `quarn` commands carry the changes between them. Each day
 * starts from the files and saves that the day before left, so the steps cannot be reordered or
 * run alone.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended, type Terminal } from './support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)
const bob = atTerminal('Bob', cloud.account('Bob').env)

const write = ({ home }: Terminal, path: string, text: string) => writeAt(join(home, 'pump', path), text)
const read = ({ home }: Terminal, path: string) => readFileSync(join(home, 'pump', path), 'utf8')
const has = ({ home }: Terminal, path: string) => existsSync(join(home, 'pump', path))

/**
 * `valve` occurs once, so replacing it changes the second line and leaves the other four alone.
 */
const PLAN = 'pump\nvalve\npipe\ntank\nfilter\n'

test('two people work on one project for a week', async () => {
  // Monday: Ann begins, and lets Bob in.
  write(ann, 'plan.txt', PLAN)
  // Quotes, a space, `$(date)` and an umlaut have to come through saving, pushing and cloning
  // unchanged. A shell that got hold of the name would put a date into it.
  write(ann, 'drawings/it\'s "new" $(date) ü.txt', 'a name as people give them\n')
  expect(await ann.quarn('init pump -m "as on paper"')).toContain('save #1')
  expect(await ann.quarn('push', 'pump')).toContain('in the cloud')
  cloud.share(await idOf(ann), 'bob@example.com', 'write')
  expect(await bob.quarn('list')).toContain('shared with you')
  // `--into .` puts the clone into Bob's home, where the helpers above look for `pump`.
  expect(await bob.quarn('clone pump --into . --all')).toContain(join(bob.home, 'pump'))
  expect(read(bob, 'plan.txt')).toBe(PLAN)
  expect(read(bob, 'drawings/it\'s "new" $(date) ü.txt')).toBe('a name as people give them\n')

  // Tuesday: both work on files of their own, and nobody waits for the other.
  write(ann, 'costs.txt', '100\n')
  write(bob, 'drawings/pump.txt', 'round\n')
  await ann.quarn('commit pump -m costs')
  await bob.quarn('commit pump -m "the pump is round"')
  // Both push at once, so either may come second and have to take in the other's save. As it is
  // open who that is, both pull afterwards.
  await Promise.all([ann.quarn('push pump --wait'), bob.quarn('push pump --wait')])
  await Promise.all([ann.quarn('pull pump'), bob.quarn('pull pump')])
  for (const person of [ann, bob])
    expect([read(person, 'costs.txt'), read(person, 'drawings/pump.txt')]).toEqual(['100\n', 'round\n'])

  // Wednesday: both change one line. Both versions are kept, and Bob settles it. Ann shares temporary files from now on.
  write(ann, '.quarnignore', read(ann, '.quarnignore').replace('*.tmp\n', '*.bak\n'))
  // Both replace the same word of the same line, `brass valve` against `steel valve`, so the two
  // cannot simply be merged.
  write(ann, 'plan.txt', PLAN.replace('valve', 'brass valve'))
  write(bob, 'plan.txt', PLAN.replace('valve', 'steel valve'))
  await ann.quarn('commit pump -m brass')
  await ann.quarn('push pump')
  await bob.quarn('commit pump -m steel')
  // Uses `begin` and `ended` because the notices are looked for in the error output.
  const pushed = await ended(bob.begin('push pump --wait'))
  expect(pushed.err).toContain('1 file in two versions now')
  expect(pushed.err).toContain('no longer on the never-share list: *.tmp')
  expect(pushed.err).toContain('no save takes new files like these any more: *.bak')
  // Ann pushed first, so hers is the kept version, and Bob's is set aside for the others though he
  // still sees it himself.
  expect(await bob.quarn('swap pump')).toMatch(/^plan\.txt {2}kept: ann.*set aside: bob/)
  expect(read(bob, 'plan.txt')).toContain('steel')
  const status = await bob.quarn('status pump')
  expect(status).toContain('plan.txt  (held out of saves: another version is swapped in here)')
  expect(status).not.toContain('nothing has changed')
  await ann.quarn('pull pump')
  expect(read(ann, 'plan.txt')).toContain('brass')
  expect(await ann.quarn('status pump')).toContain('1 file in two versions')
  // A third text, typed into the version in view. `resolve … file` then settles the clash by what
  // the file says now, so neither `brass` nor `steel` alone wins.
  write(bob, 'plan.txt', PLAN.replace('valve', 'brass and steel valve'))
  expect(await bob.quarn('status pump')).toContain('M  plan.txt')
  expect(await bob.quarn('resolve pump file --project-relative plan.txt')).toContain('settled plan.txt')
  await ann.quarn('pull pump')
  expect(read(ann, 'plan.txt')).toContain('brass and steel')
  expect(await ann.quarn('swap pump')).toContain('no file is in two versions')

  // Thursday: Ann tries something on a branch while Bob goes on.
  await ann.quarn('branch pump new trial')
  await ann.quarn('branch pump switch trial')
  write(ann, 'trial.txt', 'does it float?\n')
  await ann.quarn('commit pump -m "try it"')
  expect(await ann.quarn('push pump')).toContain('sent 1 save')
  // `trial.txt` was saved on the branch alone, so it leaves the folder here and comes back with
  // the merge.
  await ann.quarn('branch pump switch main')
  expect(has(ann, 'trial.txt')).toBe(false)
  expect(await ann.quarn('branch pump merge trial')).toContain('merged into main')
  expect(read(ann, 'trial.txt')).toBe('does it float?\n')
  await ann.quarn('push pump')
  expect(await ann.quarn('branch pump delete trial')).toContain('in the cloud too')

  // Friday: a slip is taken back, and the week is told.
  await bob.quarn('pull pump')
  write(bob, 'costs.txt', 'oh no\n')
  await bob.quarn('commit pump -m "a slip"')
  const changes = await bob.quarn('log pump costs.txt')
  expect(await bob.refused('log pump --before 1')).toBe('no save is before #1\n')
  // Takes the save listed right after the slip, which is the one before it. In `a slip`, a new
  // line and `  #4 0123456789ab `, the number is skipped and the twelve characters are caught.
  // Without a match the test stops here.
  const [, before] = /a slip\n +(?:#\d+ +)?(\w{12}) /.exec(changes)!
  expect(await bob.quarn(`diff pump costs.txt --from ${before}`)).toContain('-100\n+oh no')
  expect(await bob.quarn(`show pump costs.txt ${before}`)).toBe('100\n')
  await bob.quarn(`restore pump costs.txt ${before}`)
  expect(read(bob, 'costs.txt')).toBe('100\n')
  await bob.quarn('push pump')
  await ann.quarn('pull pump')
  const log = JSON.parse(await ann.quarn('log pump -n 50 --json')) as { saves: { message: string; author: string }[] }
  // Keeps the first word of the author, so the check holds whatever follows the name.
  const told = log.saves.map(({ message, author }) => `${author.split(' ', 1)[0]}: ${message}`)
  // Looks for these four in any order and lets other saves be. They have to lie within the fifty
  // that the log was asked for.
  expect(told).toEqual(
    expect.arrayContaining(['Ann: as on paper', 'Bob: steel', 'Ann: Merge trial into main', 'Bob: restored costs.txt']),
  )
  for (const person of [ann, bob])
    expect(await person.quarn('status pump --cloud')).toContain('the same as in the cloud')
})

/**
 * Takes the first project listed, which is right while the person has just one. An empty list
 * would throw.
 */
async function idOf(person: Terminal): Promise<string> {
  const { projects } = JSON.parse(await person.quarn('list --json')) as { projects: { repoId: string }[] }
  return projects[0]!.repoId
}
