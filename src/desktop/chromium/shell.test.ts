/*
 * Small scripts stand in for the platform's programs, found through a changed PATH, and the tests
 * look at what `platformShell` hands them or makes of their exit codes. The platform is passed in,
 * so Linux and Windows commands are both tried on any system that runs `sh` scripts.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { platformShell } from './shell.ts'

test.skipIf(process.platform === 'win32')('a file that no program opens is not told as opened', async () => {
  const folder = tempFolder('programs')
  // Ends with 0 for `/known` and with 1 for all else, which `openPath` turns into a rejection.
  writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\ntest "$1" = /known\n')
  chmodSync(join(folder, 'xdg-open'), 0o755)
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  const shell = platformShell('linux')
  await shell.openPath('/known')
  await expect(shell.openPath('/odd')).rejects.toThrow('no program on this computer opens it')
  vi.unstubAllEnvs()
})

test.skipIf(process.platform === 'win32')(
  'a program that stands in the place of a folder is not opened by showing what is in it',
  async () => {
    const folder = tempFolder('programs')
    // `dbus-send` fails, so `showInFolder` falls back to opening the parent folder.
    for (const [name, ends] of [
      ['dbus-send', 1],
      ['xdg-open', 0],
    ] as const) {
      writeFileSync(join(folder, name), `#!/bin/sh\necho "$1" >> ${folder}/said\nexit ${ends}\n`, { mode: 0o755 })
    }
    vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
    const shell = platformShell('linux')
    // The parent of this path is the script `xdg-open` itself, no folder, so nothing may be opened
    // for it.
    shell.showInFolder(join(folder, 'xdg-open/nothing'))
    shell.showInFolder(join(folder, 'nothing'))
    const said = () => readFileSync(join(folder, 'said'), 'utf8').trim().split('\n').sort()
    // Two failed calls of `dbus-send` and one opened folder; sorted, because the programs run side
    // by side.
    await expect.poll(said).toEqual(['--session', '--session', folder])
    vi.unstubAllEnvs()
  },
)

test.skipIf(process.platform === 'win32')('the Explorer is told a path with a blank as it reads it', async () => {
  const folder = tempFolder('programs')
  // On this system the backslash is part of the file's name, and without a slash the name is
  // looked up in the PATH.
  writeFileSync(join(folder, 'W\\explorer.exe'), `#!/bin/sh\nprintf %s "$1" > ${folder}/said\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  vi.stubEnv('SystemRoot', 'W')
  platformShell('win32').showInFolder('C:\\my plans/a b.txt')
  await expect.poll(() => readFileSync(join(folder, 'said'), 'utf8')).toBe('/select,"C:\\my plans\\a b.txt"')
  vi.unstubAllEnvs()
})
