import { expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../../test/support/real-copy.ts'
import { scriptedKelm } from '../../../../../test/support/scripted-kelm.ts'
import { resetForTests as readSwitchesAgain } from '../../../engine/environment-switches.ts'
import { OLDER_COPY_WORDS } from '../../../engine/older-saves.ts'
import { keyHeadAt } from '../../../never-share/private-keys.ts'
import { saveNow } from '../asked-saves.ts'
import { commitVersion } from './commit.ts'
import { commitRefusal } from './commit-refusal.ts'
import { heldBackOf } from './held-back.ts'
import { holdPrivateKeys } from './hold-private-keys.ts'

vi.mock('../../../never-share/private-keys.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const KEY = '-----BEGIN PRIVATE KEY-----\n'
const CERTIFICATE = '-----BEGIN CERTIFICATE-----\n'
/** Letters of one byte with the mark that stands before them, as a text for `write`. */
const utf16 = (text: string) => `\ufeff${text.replace(/./gs, '$&\0')}`

test('no key is saved that was staged before it went or changed', async () => {
  const copy = realCopy(ann, 'keys')
  copy.write({ 'a.md': 'a', 'gone.key': KEY, 'now-public.pem': KEY, 'z.pem': KEY })
  copy.kelm('stage', '.', '--scan')
  copy.write({ 'gone.key': null, 'now-public.pem': CERTIFICATE })
  expect(await commitVersion(copy.root, 'all of it', { offline: true })).toMatchObject({ ok: true })
  const saved = ['a.md', 'gone.key', 'now-public.pem', 'z.pem'].map(copy.saved)
  expect(saved).toEqual(['a', null, CERTIFICATE, null])
  expect(heldBackOf(copy.root)).toEqual({ keys: ['z.pem'], unread: [] })
})

test.each([
  ['behind its certificates', 'chain.pem', `${'-----BEGIN CERTIFICATE-----\nMIIC\n'.repeat(400)}${KEY}`],
  ['in a folder whose name holds a line end', 'new\nfolder/server.key', KEY],
  ['whose name begins with an escape code', '\u001b[31mserver.key', KEY],
])('no key is saved %s, also beside a file of that name', async (_, path, text) => {
  const copy = realCopy(ann, 'odd')
  copy.write({ 'a.md': 'a', 'new folder/server.key': 'settings', 'server.key': 'settings', [path]: text })
  copy.kelm('stage', '.', '--scan')
  expect(await commitVersion(copy.root, 'all of it', { offline: true })).toMatchObject({ ok: true })
  expect([copy.saved('a.md'), copy.saved('server.key'), copy.saved(path)]).toEqual(['a', 'settings', null])
  expect(heldBackOf(copy.root)).toEqual({ keys: [path], unread: [] })
})

test('no file is saved that begins as a private key, whatever its name, unless it is shared already', async () => {
  const copy = realCopy(ann, 'any-name')
  const first = { 'fixture.txt': KEY, 'notes.txt': 'notes', 'about.md': 'keys' }
  copy.save('first', first)
  const keys = { deploy_key: KEY, 'new/id_rsa_work': `\n${KEY}`, 'by-powershell.txt': utf16(KEY), 'notes.txt': KEY }
  copy.write({ ...keys, 'fixture.txt': `${KEY}more`, 'about.md': `How one begins: ${KEY}` })
  copy.kelm('stage', '.', '--scan')
  expect(await commitVersion(copy.root, 'all of it', { offline: true })).toMatchObject({ ok: true })
  expect(Object.keys(keys).map(copy.saved)).toEqual([null, null, null, 'notes'])
  expect(['fixture.txt', 'about.md'].map(copy.saved)).toEqual([`${KEY}more`, `How one begins: ${KEY}`])
  expect(heldBackOf(copy.root)?.keys.toSorted()).toEqual(Object.keys(keys).toSorted())
})

test('settings are saved without the passwords that programs keep', async () => {
  const copy = realCopy(ann, 'sign-ins')
  const files = {
    '.npmrc': 'registry=https://npm.example\n//npm.example/:_authToken=abc\n',
    'web/.npmrc': `//npm.example/:_authToken=\${NPM_TOKEN}\n`,
    '.aws/credentials': 'aws_secret_access_key = abc',
    'home/.git-credentials': 'https://ann:abc@git.example',
  }
  copy.write(files)
  expect(await saveNow(copy.root)).toMatchObject({
    saved: true,
    heldBack: 'never shared, with a password in it: .npmrc',
  })
  expect(Object.keys(files).map(copy.saved)).toEqual([null, files['web/.npmrc'], null, null])
})

test.each([
  ['', 'the save was not made: the files it would take could not be read to keep private keys out (status failed)'],
  ['Tree invalid format', OLDER_COPY_WORDS],
])('no save is made whose files cannot be read to keep keys out: %j', async (error, words) => {
  const copy = realCopy(ann, 'silent')
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`if ('${error}') err('[Error] ${error}'); return 1`)
  process.env.VELLORAN_KELM_RESIDENT = '0'
  readSwitchesAgain()
  const held = await holdPrivateKeys(copy.root, 'this save')
  expect(held.ok ? '' : commitRefusal(held.out)).toContain(words)
  process.env.VELLORAN_KELM_DIR = ann.env.VELLORAN_KELM_DIR
})

test.each(['server.key', 'certs/server.key'])('without taking %s out of what is staged no save is made', async key => {
  const copy = realCopy(ann, 'stuck')
  copy.write({ [key]: KEY })
  // Of a new folder the engine may tell nothing but its name.
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`
    if (argv.includes('status')) for (const line of ['Changes staged for commit:', 'A ${key.replace(/(?<=\/).*/, '')}']) out(line)
    return argv.includes('unstage') ? 1 : 0
  `)
  process.env.VELLORAN_KELM_RESIDENT = '0'
  readSwitchesAgain()
  const held = await holdPrivateKeys(copy.root, 'this save')
  expect(held).toEqual({ ok: false, out: expect.stringContaining(`(${key}) could not be unstaged`) })
  process.env.VELLORAN_KELM_DIR = ann.env.VELLORAN_KELM_DIR
})

test('a file that may be a key and cannot be read is not saved yet', async () => {
  const copy = realCopy(ann, 'unread')
  delete process.env.VELLORAN_KELM_RESIDENT
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_KELM_DIR: ann.env.VELLORAN_KELM_DIR })
  readSwitchesAgain()
  copy.write({ 'a.md': 'a', 'server.key': KEY })
  copy.kelm('stage', '.', '--scan')
  vi.mocked(keyHeadAt).mockReturnValue('unread')
  expect(await commitVersion(copy.root, 'all of it', { offline: true })).toMatchObject({ ok: true })
  expect([copy.saved('a.md'), copy.saved('server.key')]).toEqual(['a', null])
})
