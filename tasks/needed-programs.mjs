// Programs that the tests use and npm can't bring. On Debian they are installed by whoever may do so.
import { spawnSync } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Each program with Debian's package for it. */
const PROGRAMS = {
  chromium: 'chromium',
  Xvfb: 'xvfb',
  xwd: 'x11-apps',
  plocate: 'plocate',
  fdfind: 'fd-find',
  mpv: 'mpv',
}

/** Answers whether the tests can run: in CI a missing program is a failure, since its tests would tell nothing. */
export function needPrograms() {
  if (process.platform === 'linux' && missing().length > 0 && process.getuid() === 0 && isThere('apt-get')) {
    const packages = missing().map(program => PROGRAMS[program])
    console.error(`installing ${packages.join(' ')} (once; about a minute)`)
    apt(['update'])
    apt(['install', '-y', '--no-install-recommends', ...packages])
  }
  const left = process.platform === 'linux' ? missing() : []
  if (left.length === 0) return true
  const packages = left.map(program => PROGRAMS[program]).join(' ')
  console.error(
    `Not here, so that tests which need them fail: ${left.join(', ')} (Debian: apt-get install ${packages})`,
  )
  return !process.env.CI
}

function missing() {
  return Object.keys(PROGRAMS).filter(program => !isThere(program))
}

function isThere(program) {
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

function apt(words) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const { status } = spawnSync('apt-get', ['-q', ...words], { env, stdio: ['ignore', 'ignore', 'inherit'] })
  if (status !== 0) console.error(`apt-get ${words[0]} ended with ${status}`)
}
