/*
 * Checks that the window learns within half a minute of what happens elsewhere: ben shares boats
 * and later deletes it from the cloud, and ann's own terminal clones it and then disconnects it.
 * The steps build on each other within one test.
 */
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal } from '../support/quarn.ts'

let ann: AtVelloran
afterAll(() => ann.close())

/** Well before the window's next look, which is a minute after the last. */
const SOON_MS = 30_000

test('the window soon shows what somebody shares, takes off the cloud, or disconnects at a terminal', async () => {
  const cloud = await startCloud()
  const person = member(cloud, 'ann')
  const [terminal, ben] = [atTerminal('ann', person.env), atTerminal('ben', member(cloud, 'ben').env)]
  ann = await openVelloran(person)
  const { page } = ann
  // The poll calls page.text afresh at each try, with a limit of its own in place of the default.
  const showsSoon = (words: string) => expect.poll(page.text, { timeout: SOON_MS }).toContain(words)
  await page.sees('history')

  writeAt(join(ben.home, 'boats/a.txt'), 'one\n')
  await ben.quarn('init boats')
  await ben.quarn('push boats --wait')
  cloud.share(JSON.parse(await ben.quarn('people boats --json')).repositoryId, 'ann@example.com', 'write')
  await showsSoon('boats')

  await terminal.quarn('clone boats --all')
  await page.sees('opened')
  await page.click('boats')
  await page.sees('Everything sent')
  await ben.quarn('delete boats --yes')
  await showsSoon('removed from the cloud by its owner')
  // Once disconnected, the copy has no counterpart in the cloud, so its one save counts as unsent
  // again.
  await terminal.quarn('disconnect boats')
  await showsSoon('Send 1 save')
})
