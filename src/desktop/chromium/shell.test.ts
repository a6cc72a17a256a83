import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { platformShell } from './shell.ts'

test.skipIf(process.platform === 'win32')('a file that no program opens is not told as opened', async () => {
  const folder = tempFolder('programs')
  writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\ntest "$1" = /known\n')
  chmodSync(join(folder, 'xdg-open'), 0o755)
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  const shell = platformShell('linux')
  await shell.openPath('/known')
  await expect(shell.openPath('/odd')).rejects.toThrow('no program on this computer opens it')
  vi.unstubAllEnvs()
})
