import { execFileSync } from 'node:child_process'
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith } from '../../../test/support/folder-with.ts'
import { ignorePresets, NOTHING_MARKER } from '../rules/never-share-presets.ts'
import { madeAgainTest, neverSharedTest } from './is-never-shared.ts'
import { keepNeverShare } from './keep-never-share.ts'
import { forgetWalk, localWalk } from './local-walk.ts'
import { keepUnshared, stillUnshared } from './still-unshared.ts'
import { suggestIgnorePreset } from './suggest-preset.ts'

const KEY = '-----BEGIN RSA PRIVATE KEY-----\n'
const CERTIFICATE = '-----BEGIN CERTIFICATE-----\n'

const project = (files: Record<string, string>) => folderWith('project', files)

test('a walk lists what may be shared, and reads again only when told of a change', () => {
  const root = project({
    '.quarnignore': '*.log\n!.env\n',
    '.quarn/id': '',
    '.env': '',
    'a.log': '',
    'Docs/keys/deploy.PEM': KEY,
    'Docs/keys/site.pem': CERTIFICATE,
    'Docs/text.md': `How a key begins: ${KEY}`,
  })
  symlinkSync('/etc', join(root, 'Docs/outside'))
  expect([...localWalk(root)('')].sort()).toEqual(['Docs/keys/site.pem', 'Docs/text.md'])
  expect(localWalk(root)('docs/KEYS')).toEqual(['Docs/keys/site.pem'])
  writeFileSync(join(root, 'new.md'), '')
  expect(localWalk(root)('')).not.toContain('new.md')
  forgetWalk(root)
  expect(localWalk(root)('')).toContain('new.md')
})

test('the Nothing preset shares keys, never the engine folders', () => {
  const test = neverSharedTest(project({ '.quarnignore': NOTHING_MARKER, 'a.pem': KEY }))
  expect(['a.pem', '.env', './.quarn\\id', 'x/.git/config'].map(path => test(path, false))).toEqual([
    false,
    false,
    true,
    true,
  ])
})

test('a key file that cannot be read is kept out', () => {
  const root = project({})
  symlinkSync('loop.key', join(root, 'loop.key'))
  expect(neverSharedTest(root)('loop.key', false)).toBe(true)
})

test.skipIf(process.platform === 'win32')('a pipe with the name of a key holds nobody up', () => {
  const root = project({})
  execFileSync('mkfifo', [join(root, 'pipe.pem')])
  expect(neverSharedTest(root)('pipe.pem', false)).toBe(false)
})

test('what others let through waits for its person only while no rule names it again', () => {
  const root = project({ '.quarn/id': '', 'own.cfg': '', '.quarnignore': 'build/' })
  keepUnshared(root, ['own.cfg'])
  const told = ['build/', '*.cfg', 'build/'].map(list => {
    writeFileSync(join(root, '.quarnignore'), list)
    return [stillUnshared(root), neverSharedTest(root)('own.cfg', false)]
  })
  expect(told).toEqual([
    [['own.cfg'], true],
    [[], true],
    [['own.cfg'], true],
  ])
})

test('rules that a rewind took are put back, "!" lines are not', () => {
  const root = project({ '.quarnignore': 'own/' })
  expect(keepNeverShare(root, ['*.psd', '!keep.psd', 'own/', '*.psd'])).toEqual(['*.psd'])
  expect(readFileSync(join(root, '.quarnignore'), 'utf8')).toBe('own/\n*.psd\n')
  expect(keepNeverShare(root, null)).toEqual([])
  // PowerShell writes UTF-16.
  writeFileSync(join(root, '.quarnignore'), '\ufeffown/\r\n', 'utf16le')
  expect(neverSharedTest(root)('own', true)).toBe(true)
  expect(keepNeverShare(root, ['*.psd'])).toEqual(['*.psd'])
  expect(['own/a', 'b.psd'].map(path => neverSharedTest(root)(path, false))).toEqual([true, true])
})

test.each([
  [['package.json', 'main.py'], 'node,python'],
  [['game.uproject', 'package.json'], 'unreal'],
  [['app/Cargo.toml'], 'code'],
  [['.hidden/main.c', 'node_modules/x.py'], 'default'],
  [['scene.BLEND'], '3d'],
])('a folder that holds %j is offered "%s"', async (files, id) => {
  const root = project(Object.fromEntries(files.map(file => [file, ''])))
  expect((await suggestIgnorePreset(root)).id).toBe(id)
})

test('a folder that cannot be read is offered the essentials', async () => {
  expect((await suggestIgnorePreset('/no/such/folder')).id).toBe('default')
})

const drawings = ignorePresets().find(({ patterns }) => patterns.includes('*.bak'))!.patterns

test.each([
  ['backups that the person listed themself', ['*.bak', 'dist/'], 'plan.bak', false],
  ['backups of the programs whose preset was taken', drawings, 'plan.bak', true],
  ['build output', ['*.bak', 'dist/'], 'dist/app.js', true],
  ['a secret', drawings, '.env', false],
])('%s', (_, lines, path, isMade) => {
  const root = project({ '.quarnignore': lines.join('\n') })
  expect(madeAgainTest(root)(path, false)).toBe(isMade)
})
