import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HOUSE } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { ensureMcpLauncher, ensurePosixCli, ensureQuarnCli, posixCliDir, resetForTests } from './commands-on-path.ts'
import { setDesktopPlatform } from './desktop-platform.ts'
import { resetForTests as forgetIdentity } from './install-identity.ts'

let home: string
let tools: string
let shareCli: string

beforeEach(() => {
  // The quote, the space and `$(x)` would break a script that puts paths into shell text without
  // quoting them.
  home = tempFolder("o'neil $(x)")
  vi.stubEnv('HOME', home)
  // Empty values keep the person's own folders out of the test, so that the paths follow from
  // `HOME`.
  vi.stubEnv('XDG_DATA_HOME', '')
  vi.stubEnv('XDG_BIN_HOME', '')
  vi.spyOn(console, 'log').mockReturnValue()
  tools = tempFolder('tools')
  shareCli = join(tools, 'share-cli.js')
  writeFileSync(shareCli, 'console.log("tool", ...process.argv.slice(2))')
})
afterEach(() => {
  resetForTests()
  setDesktopPlatform(undefined)
  forgetIdentity()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

/**
 * The short `PATH` has the temporary `.local/bin` first and nothing of the outer one. `"$@"` hands
 * each word on unsplit, so `two words` arrives as one argument; the second `sh` only fills `$0`.
 */
const inTerminal = (...words: string[]) => {
  const env = { HOME: home, PATH: `${home}/.local/bin:/usr/bin:/bin` }
  return execFileSync('sh', ['-c', '"$@"', 'sh', ...words], { env, encoding: 'utf8', stdio: 'pipe' }).trim()
}

test('quarn runs from a new terminal, and tells when the application is gone', () => {
  ensurePosixCli(join(HOUSE, 'resources', 'velloran'), shareCli)
  expect(inTerminal('quarn', 'log', 'two words')).toBe('tool log two words')
  rmSync(shareCli)
  // `execFileSync` throws when the command fails and puts its error output into the message, so
  // this checks both.
  expect(() => inTerminal('quarn', 'log')).toThrow('Velloran was moved or removed')
  // A hook must not disturb the agent that calls it, so here the same missing script gives no
  // output and no failure.
  expect(inTerminal('quarn', 'share', 'hook', 'gemini-cli', 'BeforeAgent')).toBe('')
})

test('of two installs the first keeps quarn while it is there', () => {
  const resources = join(HOUSE, 'resources', 'velloran')
  ensurePosixCli(resources, shareCli)

  const resourcesPath = tempFolder('second install')
  mkdirSync(join(resourcesPath, 'velloran'))
  // Another identity gives the second install a folder of its own. The remembered one has to be
  // forgotten, or the first would go on being used.
  writeFileSync(join(resourcesPath, 'velloran', 'identity.json'), '{"identity":"vesk"}')
  setDesktopPlatform({ userDataDir: () => '', trash: async () => {}, isPackaged: true, resourcesPath })
  forgetIdentity()
  const secondCli = join(tools, 'second-cli.js')
  writeFileSync(secondCli, 'console.log("second")')
  const startSecond = () => {
    resetForTests()
    ensurePosixCli(resources, secondCli)
  }
  startSecond()
  // The name on the path still leads to the first install, while the second has its own copy in
  // `posixCliDir()`.
  expect([inTerminal('quarn'), inTerminal(join(posixCliDir(), 'quarn'))]).toEqual(['tool', 'second'])
  // With its script gone the first install gives up the name, and the next start of the second
  // takes it.
  rmSync(shareCli)
  startSecond()
  expect(inTerminal('quarn')).toBe('second')
})

test('an application that was opened from its disk image leaves quarn to the one that stays', () => {
  const resources = join(HOUSE, 'resources', 'velloran')
  ensurePosixCli(resources, shareCli)
  resetForTests()
  // `execPath` is put back by hand, since restoring mocks doesn't undo a plain assignment. It must
  // happen before `inTerminal`, so that later code sees the real runtime.
  const stays = process.execPath
  process.execPath = '/Volumes/Velloran/Velloran.app/Contents/MacOS/Velloran'
  ensurePosixCli(resources, '/Volumes/Velloran/share-cli.js')
  process.execPath = stays
  expect(inTerminal('quarn', 'log')).toBe('tool log')
})

test('the launcher for AI agents comes with its script only, and copies are renewed when they are older', () => {
  // Launchers for both processors are written, so the test holds on either.
  for (const name of ['quarn', 'velloran-mcp-linux-x64', 'velloran-mcp-linux-arm64'])
    writeFileSync(join(tools, name), '#!/bin/sh\necho 1')
  ensurePosixCli(tools, null)
  // Without `vornide-mcp.js` beside it the launcher would have nothing to start, so none is put
  // there.
  expect(() => statSync(join(posixCliDir(), 'velloran-mcp'))).toThrow('ENOENT')

  writeFileSync(join(tools, 'vornide-mcp.js'), '')
  const copy = join(posixCliDir(), 'quarn')
  // This copy is newer than its source and therefore survives the next start, which the answer `7`
  // shows.
  writeFileSync(copy, '#!/bin/sh\necho 7')
  const later = () => {
    resetForTests()
    ensurePosixCli(tools, null)
  }
  later()
  expect([inTerminal('quarn'), inTerminal('velloran-mcp')]).toEqual(['7', '1'])
  expect(readFileSync(join(posixCliDir(), 'mcp-js-path.txt'), 'utf8')).toBe(join(tools, 'vornide-mcp.js'))
  // One second after the epoch is older than the source, so now the copy is replaced and answers
  // `1`.
  utimesSync(copy, 1, 1)
  later()
  expect(inTerminal('quarn')).toBe('1')
})

test.runIf(process.platform === 'linux')('from an AppImage the file itself runs what was kept of the scripts', () => {
  const image = join(tools, 'Velloran.AppImage')
  // The false image prints its arguments, which shows that it is called with the kept script first
  // and the person's words after it.
  writeFileSync(image, '#!/bin/sh\necho image "$@"')
  chmodSync(image, 0o755)
  vi.stubEnv('APPIMAGE', image)
  ensurePosixCli(join(HOUSE, 'resources', 'velloran'), shareCli)
  expect(inTerminal('quarn', 'log')).toBe(`image ${join(posixCliDir(), 'appimage', 'share-cli.js')} log`)
})

test("on Windows the tools are copied, and the person's path is asked to hold their folder once", () => {
  // Stands for the program that would change the path, so the test touches no real setting and can
  // run on any platform.
  const run = vi.fn().mockResolvedValue({ status: 0, out: '', errors: '' })
  const local = join(home, 'Local')
  vi.stubEnv('LOCALAPPDATA', local)
  const bin = join(local, 'Velloran', 'bin')
  mkdirSync(bin, { recursive: true })
  // An earlier `quarn.cmd` has to go when `quarn.exe` arrives.
  writeFileSync(join(bin, 'quarn.cmd'), '')
  for (const name of ['quarn.exe', 'velloran-mcp.exe', 'vornide-mcp.js']) writeFileSync(join(tools, name), name)

  // The executable itself is never written; its path only tells in which folder the tools lie.
  ensureQuarnCli(join(tools, 'VelloranFiles.exe'), run)
  ensureMcpLauncher(join(tools, 'VelloranFiles.exe'), run)
  expect(['quarn.exe', 'velloran-mcp.exe'].map(name => readFileSync(join(bin, name), 'utf8'))).toEqual([
    'quarn.exe',
    'velloran-mcp.exe',
  ])
  expect(() => statSync(join(bin, 'quarn.cmd'))).toThrow('ENOENT')
  writeFileSync(join(tools, 'quarn.exe'), 'a newer one')
  // Somebody holds the earlier one: here a folder stands for a file that can't be deleted.
  mkdirSync(join(bin, 'quarn.cmd'))
  resetForTests()
  ensureQuarnCli(join(tools, 'VelloranFiles.exe'), run)
  expect(readFileSync(join(bin, 'quarn.exe'), 'utf8')).toBe('a newer one')
  // Failing to delete the earlier file must not stop the newer tool from being copied or reported
  // as ready.
  expect(console.log).toHaveBeenLastCalledWith(expect.stringContaining('quarn CLI ready on PATH'))
  expect(readdirSync(bin).filter(name => name.startsWith('quarn'))).toEqual(['quarn.cmd', 'quarn.exe'])
  // Three calls, one of them after a reset, lead to a single request.
  expect(run).toHaveBeenCalledTimes(1)
  // Within single quotes PowerShell takes `$(x)` literally, and a quote is written twice: `o'neil`
  // becomes `o''neil`.
  expect(run.mock.calls[0]![0].args.at(-1)).toContain(`$folder = '${bin.replaceAll("'", "''")}'`)
})
