import { readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, type Terminal } from './support/quarn.ts'

const cloud = await startCloud()

const KEY = '-----BEGIN RSA PRIVATE KEY-----\nMIIE\n-----END RSA PRIVATE KEY-----\n'

const read = ({ home }: Terminal, path: string) => readFileSync(join(home, 'plans', path), 'utf8')
const write = ({ home }: Terminal, path: string, text: string) => writeAt(join(home, 'plans', path), text)

/** Damages every small file in a folder, as a power cut does with those that were being replaced. */
function damage(folder: string, left: (size: number) => Buffer): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => {
    const file = join(folder, name)
    const found = statSync(file)
    if (!found.isFile() || found.size === 0 || name.endsWith('.db')) return false
    writeFileSync(file, left(found.size))
    return true
  })
}

test('a power cut that takes the small files of a copy loses nothing, and nothing is sent that was to stay', async () => {
  const ann = atTerminal('Ann', cloud.account('Ann').env)
  const bob = atTerminal('Bob', cloud.account('Bob').env)
  const files = {
    'a.txt': 'one\n',
    'b.txt': 'one\n',
    'big/c.txt': 'big\n',
    'keys/server.pem': KEY,
    '.env': 'KEY=x',
    diary: 'mine',
    '.quarnignore': 'diary\n',
  }
  for (const [path, text] of Object.entries(files)) write(ann, path, text)
  await ann.quarn('init plans')
  await ann.quarn('push plans --wait')
  const { projects } = JSON.parse(await ann.quarn('list --json')) as { projects: { repoId: string }[] }
  cloud.share(projects[0]!.repoId, 'bob@example.com', 'write')
  await bob.quarn('clone plans --into . --all')

  // Ann goes on seeing her version of a file that clashed, and keeps a folder off her disk.
  write(bob, 'a.txt', 'by bob\n')
  await bob.quarn('commit plans')
  await bob.quarn('push plans --wait')
  write(ann, 'a.txt', 'by ann\n')
  await ann.quarn('commit plans')
  await ann.quarn('push plans --wait')
  await ann.quarn('sparse-checkout plans --mode exclude --set big')
  await ann.quarn('sparse-checkout plans --prune --yes')
  write(ann, 'b.txt', 'two\n')
  await ann.quarn('commit plans')

  for (const [text, left] of [
    ['three\n', (size: number) => Buffer.alloc(size)],
    ['four\n', () => Buffer.alloc(0)],
  ] as const) {
    expect(damage(join(ann.home, 'plans', '.quarn'), left)).toEqual(
      expect.arrayContaining(['config.toml', 'id', 'private-keys', 'velloran-swaps', 'view']),
    )
    writeFileSync(join(ann.home, 'plans/.velloran/superposed'), left(99))
    writeFileSync(join(ann.home, 'plans/.velloran.json'), left(1).length > 0 ? left(99) : '{"na')
    // An empty list could be the person's own.
    if (left(1).length > 0) writeFileSync(join(ann.home, 'plans/.quarnignore'), left(500))
    write(ann, 'b.txt', text)
    expect(await ann.quarn('status plans')).not.toMatch(/^ {2}D/m)
    await ann.quarn('commit plans')
    await ann.quarn('pull plans')
    await ann.quarn('push plans --wait')
    await bob.quarn('pull plans')
    expect(['a.txt', 'b.txt', 'keys/server.pem'].map(path => read(ann, path))).toEqual(['by ann\n', text, KEY])
    expect(['a.txt', 'b.txt', 'big/c.txt'].map(path => read(bob, path))).toEqual(['by bob\n', text, 'big\n'])
    for (const name of ['keys', 'diary']) expect(readdirSync(join(bob.home, 'plans'))).not.toContain(name)
    expect([read(bob, '.quarnignore'), read(bob, '.velloran.json')]).toEqual([
      expect.stringContaining('diary'),
      expect.stringContaining('plans'),
    ])
    expect(await bob.quarn('swap plans')).toContain('a.txt  kept: bob')
  }
})

test('a copy whose folder was copied in part knows its project and its vault again', async () => {
  const eve = atTerminal('Eve', cloud.account('Eve').env)
  write(eve, 'a.txt', 'one\n')
  await eve.quarn('init plans')
  await eve.quarn('push plans')
  for (const bytes of [7, 15]) {
    for (const name of ['id', 'config.toml']) truncateSync(join(eve.home, 'plans/.quarn', name), bytes)
    write(eve, 'a.txt', `${bytes}\n`)
    expect(await eve.quarn('pull plans')).toContain('everything is here already')
    await eve.quarn('commit plans')
    expect(await eve.quarn('push plans')).toContain('sent 1 save')
  }
})
