import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal, ended } from '../support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)

test('a copy with work that is nowhere else is not deleted unasked', async () => {
  writeAt(join(ann.home, 'plans', 'a.txt'), 'one\n')
  await ann.quarn('init plans')
  expect(await ann.refused('delete plans --local')).toContain('--yes')
  expect(existsSync(join(ann.home, 'plans', 'a.txt'))).toBe(true)
})

test('with one name mistyped nothing is erased', async () => {
  writeAt(join(ann.home, 'keep', 'a.txt'), 'one\n')
  await ann.quarn('init keep')
  expect(await ann.refused('obliterate a.txt b.txt --yes', 'keep')).toContain('no save holds b.txt')
  expect(existsSync(join(ann.home, 'keep', 'a.txt'))).toBe(true)
})

test('a name in a refusal steers no terminal', async () => {
  const { err } = await ended(ann.begin('show keep no\u001b[2Jsuch.txt'))
  expect(err).not.toContain('\u001b[2J')
})

test('whoever shares a project with everybody is told so', async () => {
  writeAt(join(ann.home, 'open', 'a.txt'), 'one\n')
  await ann.quarn('init open')
  await ann.quarn('visibility open public')
  expect(await ann.quarn('push open')).toContain('anyone can open it')
})

test('words that wait for the cloud do not pass for no change', async () => {
  await cloud.kill()
  const said = await ann.quarn('tag a.txt --add ready', 'open')
  await cloud.start()
  expect(said).not.toContain('nothing to change')
})
