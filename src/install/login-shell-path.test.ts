/*
 * Covers the search path taken from a login shell: the merging, the parsing of marked output, and
 * the asking itself. The asking runs real `sh` scripts in place of the person's shell, with time
 * limits short enough for a test.
 */
import { chmodSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { adoptLoginPathInBackground, askLoginShellAsync, mergedPath, pathFromShellOutput } from './login-shell-path.ts'

const said = (path: string) => `__VELLORAN_PATH_START__${path}__VELLORAN_PATH_END__`

// An answer from the shell leads on macOS, where the fixed folders then come last; without one
// they come first. Linux keeps the current path in front. Empty and repeated entries drop out,
// except on Windows, where the path is returned untouched.
test.each([
  ['darwin', '/b:/usr/bin', '/a:/b', '/a:/b:/usr/bin:/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin'],
  ['darwin', '/usr/bin', null, '/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin:/usr/bin'],
  ['linux', '/usr/bin', '/home/me/.local/bin:/usr/bin', '/usr/bin:/home/me/.local/bin'],
  ['linux', '/usr/bin::/usr/bin', null, '/usr/bin'],
  ['win32', 'C:\\a;C:\\a', null, 'C:\\a;C:\\a'],
] as const)('on %s %s and the shell saying %s make %s', (platform, current, fromShell, merged) => {
  expect(mergedPath({ current, fromShell, platform })).toBe(merged)
})

test.each([
  [`hello ${said('/old')} again\n${said(' /new ')}bye`, '/new'],
  [said(''), null],
  ['__VELLORAN_PATH_END__ /a __VELLORAN_PATH_START__', null],
  ['nothing', null],
])('the answer in %j is %s', (output, path) => expect(pathFromShellOutput(output)).toBe(path))

/** A shell program of the test's own; its search path is what `sh` then sees. */
function shell(lines: string): string {
  const file = join(tempFolder('shell'), 'shell')
  writeFileSync(file, `#!/bin/sh\n${lines}\n`)
  chmodSync(file, 0o755)
  return file
}

test('the shell is asked for its path, and what it left running ends with it', async () => {
  const sign = join(tempFolder('left'), 'alive')
  // The script is called with `-ilc` and the question, so `shift` leaves the question in `$1`. The
  // background part inherits the output and would hold it open.
  const asked = shell(`echo welcome; (sleep 0.4; touch ${sign}) & PATH=/mine/bin:$PATH; shift; eval "$1"`)
  const env = { SHELL: asked, PATH: '/usr/bin:/bin' }
  const adopting = adoptLoginPathInBackground(env, 'linux')
  expect(env.PATH).toBe('/usr/bin:/bin')
  expect(await adopting).toMatchObject({ before: '/usr/bin:/bin', fromShell: true })
  expect(env.PATH).toMatch(/^\/usr\/bin:\/bin:\/mine\/bin/)
  // The file would appear after 0.4 seconds; by 0.6 its absence shows that the whole process group
  // was killed.
  await new Promise(done => setTimeout(done, 600))
  expect(existsSync(sign)).toBe(false)
})

test.each([
  ['says nothing', 'exit 3'],
  ['never ends', 'sleep 60'],
])('a shell that %s gives no answer', async (_what, lines) => {
  expect(await askLoginShellAsync(shell(lines), 300)).toBe(null)
})

test('no shell is asked from within its own start files, and one that is missing changes nothing', async () => {
  const never = () => Promise.reject(new Error('asked'))
  // A rejection from `never` would be swallowed and yield a record, so null shows it was not
  // called.
  expect(await adoptLoginPathInBackground({ VELLORAN_LOGIN_PATH_PROBE: '1' }, 'linux', never)).toBe(null)
  const env = { SHELL: '/no/such/shell', PATH: '/usr/bin' }
  expect(await adoptLoginPathInBackground(env, 'linux')).toEqual({
    before: '/usr/bin',
    after: '/usr/bin',
    fromShell: false,
  })
})
