import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { endTogether } from '../../src/base/end-together.ts'
import { startEnvironment } from '../../src/install/start-environment.ts'
import { NO_WINDOW } from '../../src/main/without-window.ts'
import { cloudAddresses } from '../local-cloud.ts'

/** Built programs lie three folders deep in a checkout. */
const APPLICATION = join(import.meta.dirname, '../../../bin/velloran.cjs')
/** With this it ends to be started again. */
const AGAIN = 75

/**
 * Runs the application of this checkout until somebody ends it, with words of its own at first. Answers false where it
 * can't have a window.
 */
export async function runWithWindow(words: string[]): Promise<boolean> {
  let code = await run(words)
  while (code === AGAIN) code = await run([])
  return code !== NO_WINDOW
}

async function run(words: string[]): Promise<number> {
  const running = spawn(process.execPath, [APPLICATION, ...words], {
    stdio: 'inherit',
    env: {
      VELLORAN_LOCAL_UI: '1',
      ...startEnvironment(),
      ...cloudAddresses(),
      VELLORAN_STARTER: `${process.pid}`,
      VELLORAN_NODE: process.execPath,
      VELLORAN_AGAIN: `${AGAIN}`,
    },
  })
  const leaveOff = endTogether(running)
  const [code] = await once(running, 'exit')
  leaveOff()
  return code
}
