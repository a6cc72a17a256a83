/*
 * Drives `setLoginEntry` and `loginEntryFor` with the platform given as an argument, so the
 * branches for Linux, macOS and Windows run on whatever system the tests are on. Commands go to a
 * recorder instead of the operating system, and files land in a temporary home. The tests then
 * compare the recorded command lines, the written text and the returned result.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { loginEntryFor, type RunToEnd, setLoginEntry } from './service-at-login.ts'

// These three steer the code under test: the first makes `setLoginEntry` return at once, the
// second can make it refuse, and the third moves the Linux files away from `.config`, where the
// tests look for them.
beforeEach(() => {
  for (const name of ['VELLORAN_SERVICE_NO_LOGIN', 'VELLORAN_USER_DATA', 'XDG_CONFIG_HOME']) vi.stubEnv(name, '')
})
afterEach(() => vi.unstubAllEnvs())

/** Stands in for the system's commands, which would change this person's own sign-in. */
function system(answer: (line: string) => Partial<Awaited<ReturnType<RunToEnd>>> = () => ({})) {
  // Returned as the same array that `run` fills, so a test can empty it with `ran.length = 0`
  // between two calls.
  const ran: string[] = []
  const run: RunToEnd = async (command, args) => {
    const line = [command, ...args].join(' ')
    ran.push(line)
    // The answer is spread last, so a test names only the fields that differ from a command that
    // succeeded.
    return { status: 0, stderr: '', ...answer(line) }
  }
  return { ran, run }
}

test("another data folder's service leaves the entry of the usual one alone", async () => {
  vi.stubEnv('VELLORAN_USER_DATA', '/trial')
  const { ran, run } = system()
  // The refusal comes before the platform is looked at, so a removal is refused just like a
  // writing.
  expect(await setLoginEntry(null, run, tempFolder(), 'linux')).toMatchObject({ ok: false })
  expect(ran).toEqual([])
})

test('on Linux the entries name the program, quoted for each, and go when it is stopped', async () => {
  const home = tempFolder()
  const { ran, run } = system()
  // A space, a percent sign and a dollar sign, since each file format escapes them differently:
  // `$a.js` becomes `\\$a.js` in the desktop entry and `$$a.js` in the unit's ExecStart.
  const entry = { command: '/opt/my 100%/node', args: ['/x/$a.js', 'service', 'run'] }
  const set = await setLoginEntry(entry, run, home, 'linux')
  const autostart = join(home, '.config/autostart/velloran-engine.desktop')
  const unit = join(home, '.config/systemd/user/velloran-engine.service')
  expect(set).toEqual({ ok: true, where: `${autostart}; ${unit} (enabled)` })
  expect(readFileSync(autostart, 'utf8')).toBe(
    [
      '[Desktop Entry]',
      'Type=Application',
      'Name=Velloran engine',
      'TryExec=/opt/my 100%%/node',
      String.raw`Exec="/opt/my 100%%/node" "/x/\\$a.js" service run`,
      'NoDisplay=true',
      'X-GNOME-Autostart-enabled=true\n',
    ].join('\n'),
  )
  // Without its script, the program would fail and be started again for ever.
  expect(readFileSync(unit, 'utf8')).toContain(
    'ConditionPathExists=/opt/my 100%%/node\nConditionPathExists=/x/$a.js\n\n[Service]\nExecStart="/opt/my 100%%/node" "/x/$$a.js" service run\nRestart=on-fail',
  )
  expect(await setLoginEntry(null, run, home, 'linux')).toEqual({ ok: true, where: autostart })
  expect([existsSync(autostart), existsSync(unit)]).toEqual([false, false])
  // The order counts: systemd rereads its units before the new one is enabled, and again once the
  // disabled one is deleted.
  expect(ran.map(line => line.replace('systemctl --user ', ''))).toEqual([
    'daemon-reload',
    'enable velloran-engine.service',
    'disable velloran-engine.service',
    'daemon-reload',
  ])
})

test('on macOS an agent that is loaded as it is only gets a push, and a passing place gets none', async () => {
  const home = tempFolder()
  const { ran, run } = system()
  const program = '/Applications/Velloran.app/Contents/MacOS/Velloran'
  const entry = loginEntryFor(program, '/a&b.js', true, null, 'darwin')
  expect(await setLoginEntry(entry, run, home, 'darwin', 502)).toMatchObject({ ok: true, loaded: true })
  // No plist exists yet, so `launchctl print` is not even asked. The second word of each line is
  // launchctl's verb.
  expect(ran.map(line => line.split(' ')[1])).toEqual(['bootout', 'bootstrap'])
  const text = readFileSync(join(home, 'Library/LaunchAgents/com.velloran.desktop.engine.plist'), 'utf8')
  expect(text).toContain('    <string>/a&amp;b.js</string>\n    <string>service</string>')
  ran.length = 0
  expect(await setLoginEntry(entry, run, home, 'darwin', 502)).toMatchObject({ loaded: true })
  expect(ran).toEqual([
    'launchctl print gui/502/com.velloran.desktop.engine',
    'launchctl kickstart gui/502/com.velloran.desktop.engine',
  ])
  const fromImage = { ...entry, command: `/Volumes/Velloran${program}` }
  // The refusal comes before launchctl is run or a file is written.
  expect(await setLoginEntry(fromImage, run, home, 'darwin')).toMatchObject({ ok: false, error: /disk image/ })
})

test('on Windows a value that was not there is as good as removed', async () => {
  const english = system(line => (line.includes('delete') ? { status: 1, stderr: 'ERROR: unable to find it' } : {}))
  // The words are not the English ones, so the removal counts only because the `query` that
  // follows ends with 1 as well.
  const german = system(() => ({ status: 1, stderr: 'FEHLER: nicht gefunden' }))
  for (const { run } of [english, german])
    expect(await setLoginEntry(null, run, '', 'win32')).toMatchObject({ ok: true })
  const refusing = system(() => ({ status: 5 })).run
  const entry = loginEntryFor('C:\\n.exe', 'C:\\a b.js', false, null, 'win32', 'C:\\Windows')
  // Without any words on stderr, the error falls back on the exit status.
  expect(await setLoginEntry(entry, refusing, '', 'win32')).toEqual({ ok: false, error: 'reg exited 5' })
})

test("on Windows the sign-in's line holds no quotes within quotes, which cmd would not understand", async () => {
  const { ran, run } = system()
  const program = 'C:\\Program Files\\Velloran\\Velloran.exe'
  await setLoginEntry(loginEntryFor(program, 'C:\\s.js', true, null, 'win32', 'W'), run, '', 'win32')
  // Only the program has a space and gets quotes; `ELECTRON_RUN_AS_NODE=1&&` stays bare, so cmd
  // reads `&&` as its operator. The last `/f` belongs to reg, not to the stored line.
  expect(ran[0]).toContain(`cmd.exe /d /c set ELECTRON_RUN_AS_NODE=1&& "${program}" C:\\s.js service run /f`)
})

test.each([
  ['linux', true, '/bin/quarn', '/bin/quarn share service run'],
  ['linux', true, null, '/usr/bin/env ELECTRON_RUN_AS_NODE=1 /app /s.js service run'],
  ['darwin', true, null, '/usr/bin/env ELECTRON_RUN_AS_NODE=1 /app /s.js service run'],
  ['linux', false, null, '/app /s.js service run'],
  ['win32', false, 'Q.exe', 'W\\System32\\conhost.exe --headless Q.exe share service run'],
  [
    'win32',
    true,
    null,
    'W\\System32\\conhost.exe --headless cmd.exe /d /c set ELECTRON_RUN_AS_NODE=1&& /app /s.js service run',
  ],
] as const)('on %s (desktop: %s, tool: %s) the sign-in runs %s', (platform, inDesktop, tool, line) => {
  // `/app` lies in no `.app` bundle, so the darwin row takes the way through `/usr/bin/env`; `W`
  // stands where the Windows folder would.
  const { command, args } = loginEntryFor('/app', '/s.js', inDesktop, tool, platform, 'W')
  expect([command, ...args].join(' ')).toBe(line)
})
