import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { ownPidAlive, processAlive } from './process-alive.ts'
import { sleepSync } from './sleep-sync.ts'

test.runIf(process.platform === 'linux')(
  'a process that has ended is not alive, though nobody asked for its end yet',
  () => {
    const { pid } = spawn('true')
    // This process asks only once it is free again.
    for (let waits = 0; waits < 200 && processAlive(pid!); waits++) sleepSync(50)
    expect([processAlive(pid!), ownPidAlive(pid!), processAlive(process.pid)]).toEqual([false, false, true])
  },
)
