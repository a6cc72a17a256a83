import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'

type RunnerMachine = { id: string; name: string }

const NAMELESS = 'this-machine'

/** Under which id and name this machine runs actions; a name given here is kept. */
export function machineOf(host: Pick<RunnerHost, 'dataDir'>, name?: string): RunnerMachine {
  const file = fileIn(host)
  const kept = keptIn(file)
  const machine = {
    id: /^[A-Za-z0-9_-]{8,64}$/.test(kept.id ?? '') ? kept.id! : `m-${randomBytes(12).toString('hex')}`,
    name: runnerName(name || kept.name || hostname() || NAMELESS),
  }
  if (machine.id !== kept.id || machine.name !== kept.name) {
    mkdirSync(dirname(file), { recursive: true })
    replaceFile(file, JSON.stringify(machine, null, 2))
  }
  return machine
}

/** Whether this machine was ever to run actions. */
export function wasRunner(host: Pick<RunnerHost, 'dataDir'>): boolean {
  return existsSync(fileIn(host))
}

export function runnerMachine(name?: string): RunnerMachine {
  return machineOf(runnerHost(), name)
}

const fileIn = (host: Pick<RunnerHost, 'dataDir'>) => join(host.dataDir(), 'runner', 'machine.json')

function keptIn(file: string): Partial<RunnerMachine> {
  const { id, name } = readFields(file)
  return { ...(typeof id === 'string' && { id }), ...(typeof name === 'string' && { name }) }
}

/** A name that definitions can give in `runs-on`. */
export function runnerName(text: string): string {
  const cleaned = text
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/^[^A-Za-z0-9]+/, '')
    .slice(0, 63)
  return cleaned || NAMELESS
}
