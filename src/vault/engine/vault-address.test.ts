/*
 * Checks which vault addresses a run may carry its token to, using real copies in temporary
 * folders. A run's addresses come from the configuration files of the copy it works on and from
 * its arguments, and one foreign address among them refuses the run. The check can also write: a
 * configuration that is gone or empty is filled in with the vault in use.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { vaultBaseFor, vaultRemoteRefusal } from './vault-address.ts'

const OURS = 'vellorans://vault.velloran.example'

/**
 * The .quarn folder is made even when the configuration goes into another one, so the root counts
 * as a copy either way.
 */
function copyWith(config: string, folder = '.quarn'): string {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'), { recursive: true })
  mkdirSync(join(root, folder), { recursive: true })
  writeFileSync(join(root, folder, 'config.toml'), config)
  return root
}

// Null means that the run may go ahead, otherwise the refusal must contain the text. A spelling
// that cannot be read refuses the run before any address is judged, even beside a good one, and a
// configuration without a remote is no reason to refuse.
test.each([
  [`remote_url = "${OURS}"`, null],
  [`# remote_url = 'anything'\n  remote_url="${OURS}" # ours\nother = 1`, null],
  ['store = "here"', null],
  ['remote_url = "vellorans://evil.example"', 'evil.example is not one'],
  ["remote_url = 'vellorans://evil.example'", 'in a form this build does not read'],
  [`x = "remote"\n"remote_url" = "${OURS}"`, 'in a form'],
  [`remote_url = "${OURS}"\n[again]\nremote_url = "vellorans://evil.example"`, 'evil.example'],
  [`remote_url = "${OURS}"\n"remote\\u005furl" = "vellorans://evil.example"`, 'in a form'],
  ['remote_url = "vellorans://\\u0065vil.example"', 'in a form'],
  [`remote_url = "${OURS}" #\u2028remote_url = "vellorans://evil.example"`, 'in a form'],
  ['# ours\rremote_url = "vellorans://evil.example"', 'in a form'],
  ['remote_url = "velloran://127.0.0.1:9"', '127.0.0.1:9 is not the cloud that this program uses now'],
])('with the configuration %j a run is refused: %s', (config, refusal) => {
  const said = vaultRemoteRefusal(copyWith(config), ['push'])
  if (refusal === null) expect(said).toBeNull()
  else expect(said).toContain(refusal)
})

test('a copy whose configuration is gone names the vault in use again', () => {
  const root = copyWith('')
  rmSync(join(root, '.quarn/config.toml'))
  expect(vaultRemoteRefusal(root, ['push'])).toBeNull()
  // Without an id file the missing configuration does not count as lost, so nothing is written.
  expect(existsSync(join(root, '.quarn/config.toml'))).toBe(false)
  writeFileSync(join(root, '.quarn/id'), 'a copy')
  // The order matters: the refusal check restores the file, and only then is the address read from
  // it.
  expect([vaultRemoteRefusal(root, ['push']), vaultBaseFor(root)]).toEqual([null, OURS])
  expect(existsSync(join(root, '.quarn/config.toml'))).toBe(true)
})

test("the engine's other configuration folder is looked at, too", () => {
  const root = copyWith('remote_url = "vellorans://evil.example"', '.kelm')
  expect(vaultRemoteRefusal(root, ['push'])).toContain('evil.example')
})

test('the copy is the one named, or the one around the folder', () => {
  const bad = copyWith('remote_url = "vellorans://evil.example"')
  mkdirSync(join(bad, 'deep', 'er'), { recursive: true })
  // The search climbs from the inner folder to the copy around it.
  expect(vaultRemoteRefusal(join(bad, 'deep', 'er'), ['push'])).toContain('evil.example')
  const elsewhere = tempFolder('elsewhere')
  // The folder itself is no copy here, so the refusal can only come from the one named, in either
  // spelling of the flag.
  expect(vaultRemoteRefusal(elsewhere, ['--repository', bad, 'push'])).toContain('evil.example')
  expect(vaultRemoteRefusal(elsewhere, [`--repository=${bad}`, 'push'])).toContain('evil.example')
})

test('an address to work with is judged, one in a message is not', () => {
  const root = copyWith('')
  expect(vaultRemoteRefusal(root, ['clone', 'vellorans://evil.example/x', 'there'])).toContain('evil.example')
  // The flag's value is skipped, so commit is the verb and the word right after it is the message,
  // which is not judged.
  expect(vaultRemoteRefusal(root, ['--identity', 'me', 'commit', 'https://elsewhere.example/1 is done'])).toBeNull()
  expect(vaultRemoteRefusal(root, ['branch', 'merge', 'x', '--message', 'https://elsewhere.example'])).toBeNull()
})
