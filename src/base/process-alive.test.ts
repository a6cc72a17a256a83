import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { ownPidAlive, pidAlive } from './process-alive.ts'
import { sleepSync } from './sleep-sync.ts'

test.runIf(process.platform === 'linux')(
  'a process that has ended is not alive, though nobody asked for its end yet',
  () => {
    const { pid } = spawn('true')
    // This process asks only once it is free again.
    for (let waits = 0; waits < 200 && pidAlive(pid!); waits++) sleepSync(50)
    expect([pidAlive(pid!), ownPidAlive(pid!), pidAlive(process.pid)]).toEqual([false, false, true])
  },
)
