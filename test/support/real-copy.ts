import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll } from 'vitest'
import { processAlive } from '../../src/base/process-alive.ts'
import { sleepSync } from '../../src/base/sleep-sync.ts'
import { identityIds } from '../../src/install/author.ts'
import { openStore } from '../../stand-ins/store/database.ts'
import { writeAt, writeFiles } from './folder-with.ts'
import { HOUSE, type Person } from './person.ts'
import { tempFolder } from './temp-folder.ts'

const PROGRAM = join(HOUSE, 'bin', 'kelm')

/** Lets the test's own process run the engine without starting it each time. Set it before the first run. */
export const RESIDENT_ENGINE = { VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_PIPE: '0', VELLORAN_KELM_DAEMON: '0' }

/** A project folder whose history the engine itself makes. */
export type RealCopy = {
  root: string
  /** Writes files; null deletes one. */
  write(files: Record<string, string | null>): void
  /** Writes files and saves everything that changed; answers the new save's id. */
  save(message: string, files?: Record<string, string | null>, metadata?: Record<string, string>): string
  /** Makes this many saves, each of one new file, with messages "1", "2" and so on. */
  many(count: number): Promise<void>
  kelm(...args: string[]): string
  /** The text of a file as it lies in the folder, or null when there is none. */
  text(path: string): string | null
  /** Damages a saved text on the disk. */
  rot(text: string): void
  /** The text of a file in the save that the copy stands on, or null when it holds none. */
  saved(path: string): string | null
}

/** A new project of this person's with its own copy, in their list of projects. Needs `node tasks/run.mjs build kelm`. */
export function realCopy(person: Person, name = 'project', address = `vellorans://vault.example/${name}`): RealCopy {
  const root = join(tempFolder('copy'), name)
  mkdirSync(root)
  const kelm = (...args: string[]) =>
    kelmSync(root, ['--offline', '--non-interactive', ...args], { ...process.env, ...person.env })
  const write = (files: Record<string, string | null>) => writeFiles(root, files)
  const identity = ['--identity', `${person.name} <${person.name}@example.com>`]
  const many = async (count: number) => {
    const numbers = Array.from({ length: count }, (_, at) => String(at + 1))
    write(Object.fromEntries(numbers.map(number => [`many/${number}.txt`, number])))
    const argvs = numbers.flatMap(number => [
      ['--offline', 'stage', `many/${number}.txt`],
      ['--offline', ...identity, 'commit', number],
    ])
    const engine = spawn(process.execPath, [PROGRAM, '-P', 'service', 'run', '--stdio'], {
      env: { ...process.env, ...person.env },
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    engine.stdin.write(argvs.map(argv => `${JSON.stringify({ argv, cwd: root })}\n`).join(''))
    let left = argvs.length
    for await (const line of createInterface({ input: engine.stdout }))
      if (line.includes('kelmStdioDone') && --left === 0) engine.stdin.end()
  }
  kelm('repository', 'create', address)
  listProject(person, root, name)
  return {
    root,
    write,
    many,
    kelm,
    text: path => (existsSync(join(root, path)) ? readFileSync(join(root, path), 'utf8') : null),
    rot(text) {
      const { database } = openStore(join(root, '.quarn', 'store.db'))
      database.prepare('update piece set bytes = ? where bytes = ?').run(Buffer.from('rot'), Buffer.from(text))
      database.close()
    },
    saved(path) {
      const output = join(root, '.quarn', 'written-by-a-test')
      try {
        const revision = /^On branch .* -> (\w+)/m.exec(kelm('status'))?.[1] ?? ''
        kelm('file', 'write', '--path', path, '--revision', revision, '--output', output)
        return readFileSync(output, 'utf8')
      } catch {
        return null
      } finally {
        rmSync(output, { force: true })
      }
    },
    save(message, files = {}, metadata = {}) {
      write(files)
      kelm('stage', '.', '--scan')
      const marks = Object.entries(metadata).flatMap(([key, value]) => ['--metadata', key, value])
      const out = kelm(...identity, 'commit', message, ...marks)
      return /Signature : (\w+)/.exec(out)?.[1] ?? ''
    },
  }
}

function listProject(person: Person, path: string, name: string): void {
  const file = join(person.userData, 'vault', 'projects.json')
  const list = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { version: 8, projects: [] }
  list.projects.push({ path, name, addedAt: Date.now() })
  writeAt(file, JSON.stringify(list))
}

const DONE = /\{"tagName":"kelmStdioDone","data":\{"status":(\d+)\}\}\n$/

/** An engine that stays: to start one for each run would take longer than all that they do. */
type Engine = { child: ChildProcess; env: string; out: string; errors: string; read: { out: number; errors: number } }

let engine: Engine | undefined
afterAll(stop)

/** Runs the engine while the test waits, and answers what it printed; throws when it fails. */
function kelmSync(cwd: string, argv: string[], env: NodeJS.ProcessEnv): string {
  // There, nothing reaches a pipe while this process waits.
  if (process.platform === 'win32')
    return execFileSync(process.execPath, [PROGRAM, ...argv], { cwd, env, encoding: 'utf8', stdio: 'pipe' })
  const wanted = JSON.stringify(env)
  if (engine?.env !== wanted) stop()
  engine ??= start(env, wanted)
  const { child, read } = engine
  child.stdin!.write(`${JSON.stringify({ argv, cwd })}\n`)
  for (;;) {
    // Looked at first: what it wrote before its end is there then.
    const isAlive = processAlive(child.pid!)
    const out = readFileSync(engine.out)
    const said = out.subarray(read.out).toString()
    const status = DONE.exec(said)?.[1]
    if (status !== undefined) {
      const errors = readFileSync(engine.errors)
      const complaint = errors.subarray(read.errors).toString()
      Object.assign(read, { out: out.length, errors: errors.length })
      if (status !== '0') throw new Error(`kelm ${argv.join(' ')} failed: ${complaint}`)
      return said.replace(DONE, '').replace(/^.*"kelmStdioReady".*\n/, '')
    }
    if (!isAlive) throw new Error(`the engine ended during ${argv.join(' ')}`)
    sleepSync(1)
  }
}

function start(env: NodeJS.ProcessEnv, text: string): Engine {
  const folder = tempFolder('engine')
  const [out, errors] = [join(folder, 'out'), join(folder, 'errors')]
  const files = [openSync(out, 'a'), openSync(errors, 'a')] as const
  const child = spawn(process.execPath, [PROGRAM, '-P', 'service', 'run', '--stdio'], {
    env,
    stdio: ['pipe', ...files],
  })
  child.unref()
  files.forEach(closeSync)
  return { child, env: text, out, errors, read: { out: 0, errors: 0 } }
}

function stop(): void {
  engine?.child.kill()
  engine = undefined
}

export const ASIDE = '.velloran/versions/a~ann.txt'

/**
 * A copy of Ann's in which `a.txt` is open in two versions: Bob's is kept at the path, her own is set aside. Both came
 * from "first".
 */
export function clashingCopy(ann: Person, name: string): RealCopy {
  const copy = realCopy(ann, name)
  const base = copy.save('first', { 'a.txt': 'first\n' })
  const hers = copy.save('hers', { 'a.txt': 'hers\n' })
  const his = copy.save('his', { 'a.txt': 'his\n' })
  const kept = { by: 'bob', whoId: identityIds('Bob')[0], save: his }
  const version = { by: 'ann', whoId: identityIds('Ann')[0], save: hers, at: ASIDE, base, against: his }
  const record = { v: 1, paths: { 'a.txt': { kept, versions: [version] } } }
  copy.save('superposition', { [ASIDE]: 'hers\n', '.velloran/superposed': JSON.stringify(record) })
  return copy
}
