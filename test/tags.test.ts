/*
 * Follows tags through one shared project, from Ann's commands to Bob's copy and on to the log of
 * saves. It is a single story: each step needs the files, tags and saves that the earlier ones
 * left, so steps can't be reordered or run alone. Ann pushes and Bob clones first; then tags on
 * files and folders are tried, a file is moved, and at last a merge shows which save Bob's words
 * landed on.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended, killAll, type Terminal } from './support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)
const bob = atTerminal('Bob', cloud.account('Bob').env)
/**
 * Given to a single command, this makes its tag an agent's: `reviewed` is then filed under ai /
 * claude-code.
 */
const ANNS_AGENT = { CLAUDECODE: '1', CLAUDE_CODE_SESSION_ID: 'session-1' }

type Save = { message: string; side?: true; tags?: { tag: string }[] }

const write = ({ home }: Terminal, path: string, text: string) => writeAt(join(home, 'pump', path), text)
/**
 * Without a cursor it serves to get one; with that cursor, a later call tells what has changed
 * since.
 */
const news = async ({ quarn }: Terminal, cursor = '') => {
  return JSON.parse(await quarn(`since ${cursor} --json`, 'pump')) as { cursor: string } & Record<string, object[]>
}

test('words are found again, follow a moved file, reach another person, and land on the saves they were made for', async () => {
  const team = cloud.team('Pumps', 'ann@example.com:admin', 'bob@example.com:editor')
  for (const name of ['a', 'b']) write(ann, `docs/${name}.md`, `${name}\n`)
  write(ann, 'notes.txt', 'one\n')
  await ann.quarn('init pump -m first')
  await ann.quarn(`push pump --team ${team}`)
  await bob.quarn('clone pump --into . --all')
  const watch = bob.begin('start')
  // For a test that fails before it ends the watch itself.
  afterAll(() => killAll(watch))
  const { cursor } = await news(bob)

  await ann.quarn('tag "docs/*.md" -a "Draft,on paper"', 'pump')
  await ann.quarn('tag docs/a.md -a reviewed', 'pump', ANNS_AGENT)
  await ann.quarn('tag docs -a ours --expires 2d', 'pump')
  await ann.quarn('tag notes.txt --set status:open', 'pump')
  // The second value replaces the first under the same key, so only `status:done` is left to read.
  await ann.quarn('tag notes.txt --set status:done', 'pump')
  expect(await ann.quarn('tag notes.txt', 'pump')).toBe('notes.txt: status:done\n')
  expect(await ann.refused('tag notes.txt --set done', 'pump')).toContain('"done" is not key:value')
  write(ann, 'new.txt', 'new\n')
  expect(await ann.refused('tag new.txt -a soon', 'pump')).toContain('not on the vault yet, so not tagged: new.txt')
  // Ann did not file this word herself, so the plain `-r` leaves it on: the list below still
  // counts `reviewed` on one file.
  const taken = await ended(ann.begin('tag docs/a.md -r reviewed', 'pump'))
  expect(taken.err).toContain('reviewed is filed under ai / claude-code: --any-parent takes it off')

  // Bob's copy hears of them while it is watched, without a question to the vault.
  expect(await bob.quarn('tags .', 'pump')).toBe(
    'draft  (2 files)\non paper  (2 files)\nours  (1 folder)\nreviewed  (1 file)\nstatus:done  (1 file)\n',
  )
  const told = (await news(bob, cursor)).tags!
  // Each path comes once, with its latest words: `notes.txt` was set twice and shows only the last
  // value. The agent's `reviewed` and the expiring `ours` do not appear among them.
  expect(told.map(change => [(change as { path: string }).path, (change as { tags: string[] }).tags])).toEqual([
    ['docs/b.md', ['draft', 'on paper']],
    ['docs/a.md', ['draft', 'on paper']],
    ['docs', []],
    ['notes.txt', ['status:done']],
  ])

  mkdirSync(join(ann.home, 'pump/old'))
  // Moved on disk without telling quarn, so the commit has to recognise the file for its words to
  // follow it.
  renameSync(join(ann.home, 'pump/docs/a.md'), join(ann.home, 'pump/old/a.md'))
  await ann.quarn('commit pump -m moved')
  await ann.quarn('push pump')
  expect(await ann.quarn('tags --all reviewed --parents ai', 'pump')).toContain('old/a.md: ')
  // The word is on the folder `docs`, not on `b.md`, which is found because it lies below.
  expect(await ann.quarn('tags --under ours', 'pump')).toContain('docs/b.md')
  expect(await ann.quarn('tags docs/b.md', 'pump')).toContain('is a file: quarn tag docs/b.md tells its words')
  killAll(watch)
  await bob.quarn('pull pump')
  expect(await bob.quarn('tags --parents claude-code', 'pump')).toMatch(/^old\/a\.md: /)

  // Bob's push meets a save of Ann's that he does not have, and merges.
  await bob.quarn('tag --sticky by-bob,untested', 'pump')
  write(ann, 'notes.txt', 'two\n')
  await ann.quarn('commit pump -m "by ann"')
  await ann.quarn('push pump')
  write(bob, 'docs/b.md', 'b by bob\n')
  await bob.quarn('commit pump -m "by bob"')
  await bob.quarn('push pump')
  await ann.quarn('pull pump')
  const { saves } = JSON.parse(await ann.quarn('log --json', 'pump')) as { saves: Save[] }
  // A script that asks for the newest alone gets the merge, and what it brought behind it.
  const newest = JSON.parse(await ann.quarn('log -n 1 --json', 'pump')) as { saves: Save[] }
  expect(newest.saves.map(({ message }) => message)).toEqual([saves[0]!.message, 'by bob'])
  const tagged = saves.filter(({ tags }) => tags)
  // Neither Ann's save nor the merge may carry Bob's words, though his push made the merge.
  expect(tagged.map(({ message, tags }) => [message, tags!.map(({ tag }) => tag)])).toEqual([
    ['by bob', ['by-bob', 'untested']],
  ])
  expect(await ann.quarn('log', 'pump')).toContain('by bob  [tagged by-bob, untested]\n')
  expect(await ann.quarn('log docs/b.md', 'pump')).toMatch(/ {2}bob {2}M {2}by bob\n/i)
})
