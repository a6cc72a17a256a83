// How long an AI agent waits for its hook when there is nothing to tell, beside a Node.js program that does nothing.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { inFolder, QUARN } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

const RUNS = 40
/**
 * Printed as an aim. The run fails over a wrong answer of the hook, not over a slow one.
 */
const AIM_MS = 30

export default async function hook() {
  await inFolder(async home => {
    const data = join(home, 'data')
    // PATH is the one variable taken over from the person's surroundings, so no setting of theirs
    // can change what the hook does.
    const env = {
      ...{ PATH: process.env.PATH, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home, VELLORAN_USER_DATA: data },
      ...{ VELLORAN_SERVICE_NO_LOGIN: '1', VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9' },
    }
    mkdirSync(data)
    const empty = join(home, 'empty.cjs')
    writeFileSync(empty, '')
    const service = spawn(process.execPath, [QUARN, 'service', 'run'], { env, stdio: 'ignore' })
    try {
      // The service writes this file into the data folder when it runs. Hooks timed before that
      // would show the case without a service.
      while (!existsSync(join(data, 'engine-service.json'))) await wait(50)
      const input = JSON.stringify({
        session_id: 'bench',
        cwd: home,
        tool_name: 'Read',
        tool_input: { file_path: empty },
      })
      const took = args => {
        const start = performance.now()
        const { stdout, status } = spawnSync(process.execPath, args, { env, input, encoding: 'utf8' })
        // Silence and a status of 0 are the case to be measured. A hook that fails or has
        // something to tell would be timed for other work, so it stops the run.
        if (status !== 0 || stdout !== '') throw new Error(`${args[0]} ended with ${status} and said "${stdout}"`)
        return performance.now() - start
      }
      // By turns, so that whatever else the machine does slows both.
      const pairs = Array.from({ length: RUNS }, () => [
        took([empty]),
        took([QUARN, 'hook', 'claude-code', 'PostToolUse', '--velloran-hook']),
      ])
      const node = median(pairs.map(([alone]) => alone))
      // The median of the differences, not the difference of two medians. Pairs of 40 and 65 ms
      // and of 90 and 118 ms give 25 and 28, so a slow moment that hits both halves of a pair
      // cancels out.
      const more = median(pairs.map(([alone, answered]) => answered - alone))
      console.log(`median of ${RUNS}, beside ${node.toFixed(0)} ms for Node.js alone:`)
      console.log(`  quarn hook  ${more.toFixed(0)} ms more (aim: at most ${AIM_MS} ms more)`)
    } finally {
      service.kill()
    }
  })
}
