import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderWith } from '../../../test/support/folder-with.ts'
import { rootClash } from '../folders/folder-refusal.ts'
import { NOTHING_MARKER } from '../rules/never-share-presets.ts'
import { setIgnoreRules } from './edit-never-share.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { LOCK_BEGIN, LOCK_END, lockEssentials } from './lock-block.ts'
import { heldKeysOf, setUnreadHeld, unreadHeldOf, writeHeldKeys } from './private-keys.ts'

const KEY = '-----BEGIN OPENSSH PRIVATE KEY-----\n'

function copyWith(files: Record<string, string>) {
  const root = folderWith('copy', files)
  const ignore = () => readFileSync(join(root, '.quarn/ignore'), 'utf8').split('\n')
  return { root, ignore }
}

test('the locks stand in one fresh block after the lines of the person, who keeps theirs', async () => {
  const { root, ignore } = copyWith({
    '.quarnignore': 'node_modules/\n!.env\nown/\n',
    '.quarn/ignore': `mine\r\n${LOCK_BEGIN}\nold\n${LOCK_END}\n\n${LOCK_BEGIN}\nno end\n\n`,
  })
  await lockEssentials(root)
  const lines = ignore()
  expect(lines.slice(0, 5)).toEqual(['mine', '', LOCK_BEGIN, 'no end', LOCK_BEGIN])
  expect(lines).toEqual(expect.arrayContaining(['.git/', '.env', 'id_rsa', 'node_modules/', LOCK_END]))
  expect(lines).not.toContain('own/')
})

test('a second run writes nothing', async () => {
  const { root } = copyWith({ '.quarn/id': 'x' })
  await lockEssentials(root)
  const before = statSync(join(root, '.quarn/ignore')).ino
  await lockEssentials(root)
  expect(statSync(join(root, '.quarn/ignore')).ino).toBe(before)
})

test('held keys are locked by their exact path until they are keys no more', async () => {
  const { root, ignore } = copyWith({ '.quarn/id': 'x', 'a b[1].pem': KEY, 'was.key': KEY, 'odd\nname.pem': KEY })
  writeHeldKeys(root, ['was.key', 'a b[1].pem', 'odd\nname.pem'])
  await lockEssentials(root)
  expect(ignore()).toEqual(expect.arrayContaining(['/a?b?1?.pem', '/was.key', '/odd?name.pem']))
  writeFileSync(join(root, 'was.key'), 'settings')
  rmSync(join(root, 'odd\nname.pem'))
  await lockEssentials(root)
  expect(heldKeysOf(root)).toEqual(['a b[1].pem'])
  expect(ignore()).not.toContain('/was.key')
})

test('unreadable files are locked for as long as their save lives', async () => {
  const { root, ignore } = copyWith({ '.quarn/unread-held/999999999-abc': '["gone.key"]' })
  setUnreadHeld(root, `${process.pid}-abc`, ['busy.key'])
  await lockEssentials(root)
  expect(ignore()).toContain('/busy.key')
  expect(ignore()).not.toContain('/gone.key')
  setUnreadHeld(root, `${process.pid}-abc`, [])
  expect(unreadHeldOf(root)).toEqual([])
})

test('the Nothing preset locks version control only, and a long list stays whole', async () => {
  const { root, ignore } = copyWith({ '.quarn/private-keys': '"a.pem"\n', 'a.pem': KEY })
  expect(await setIgnoreRules(root, [NOTHING_MARKER, ' ', 7])).toEqual({ ok: true, rules: [NOTHING_MARKER, '7'] })
  expect(ignore()).toEqual([LOCK_BEGIN, '.git/', '.svn/', '.hg/', LOCK_END, ''])
  const long = Array.from({ length: 2001 }, (_, at) => `draft-${at}`)
  expect(await setIgnoreRules(root, long)).toEqual({ ok: true, rules: long })
})

test("the program's own data below a project is locked out, with the sign-in that lies there", async () => {
  const { root, ignore } = copyWith({ '.quarn/id': 'x', 'data/velloran/cli-token.json': '{}' })
  vi.stubEnv('VELLORAN_USER_DATA', join(root, 'data/velloran'))
  await lockEssentials(root)
  expect(ignore()).toContain('/data/velloran/')
  expect(neverSharedByName(root)('data/velloran/cli-token.json', false)).toBe(true)
  expect(rootClash({ version: 8, projects: [] }, root)).toContain('(data/velloran)')
  vi.unstubAllEnvs()
})
