import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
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
  kelm(...args: string[]): string
  /** The text of a file in the save that the copy stands on, or null when it holds none. */
  saved(path: string): string | null
}

/** A new project of this person's with its own copy, in their list of projects. Needs `node tasks/run.mjs build kelm`. */
export function realCopy(person: Person, name = 'project'): RealCopy {
  const root = join(tempFolder('copy'), name)
  mkdirSync(root)
  const kelm = (...args: string[]) =>
    execFileSync(process.execPath, [PROGRAM, '--offline', '--non-interactive', ...args], {
      cwd: root,
      encoding: 'utf8',
      env: { ...process.env, ...person.env },
      stdio: 'pipe',
    })
  const write = (files: Record<string, string | null>) => {
    for (const [path, text] of Object.entries(files)) {
      const file = join(root, path)
      if (text === null) rmSync(file, { recursive: true, force: true })
      else {
        mkdirSync(dirname(file), { recursive: true })
        writeFileSync(file, text)
      }
    }
  }
  kelm('repository', 'create', `vellorans://vault.example/${name}`)
  listProject(person, root, name)
  return {
    root,
    write,
    kelm,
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
      const out = kelm('--identity', `${person.name} <${person.name}@example.com>`, 'commit', message, ...marks)
      return /Signature : (\w+)/.exec(out)?.[1] ?? ''
    },
  }
}

function listProject(person: Person, path: string, name: string): void {
  const file = join(person.userData, 'vault', 'projects.json')
  const list = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { version: 8, projects: [] }
  list.projects.push({ path, name, addedAt: Date.now() })
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(list))
}
