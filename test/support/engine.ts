import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as others } from 'node:timers/promises'
import { afterAll } from 'vitest'
import type { TestCloud } from './cloud.ts'
import { writeFiles } from './folder-with.ts'
import { HOUSE } from './person.ts'
import { tempFolder } from './temp-folder.ts'

export const KELM = join(HOUSE, 'bin', 'kelm')

type Ended = { status: number | null; out: string }
/** What the engine is given beside its arguments; with a token it may speak to the vault. */
type Given = { token?: string; env?: Record<string, string> }

/**
 * Runs the engine as the product does: arguments in, lines out. Runs go to one resident engine, as the product's own
 * mostly do; those with an environment of their own get a process of their own.
 */
export async function kelm(folder: string, args: string[], { token, env }: Given = {}): Promise<Ended> {
  const flags = token === undefined ? ['--offline', '--non-interactive'] : ['--non-interactive']
  if (env === undefined) {
    const access = token === undefined ? [] : ['--access-token', token]
    return askResident({ argv: [...access, ...flags, ...args], cwd: folder })
  }
  const given = { ...process.env, ...env, ...(token === undefined ? {} : { VELLORAN_VAULT_JWT: token }) }
  const child = spawn(process.execPath, [KELM, ...flags, ...args], { cwd: folder, env: given })
  let out = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text: Buffer) => (out += text))
  const [status] = (await once(child, 'close')) as [number | null]
  return { status, out: out.trim() }
}

let resident: ChildProcessWithoutNullStreams | undefined
let last: Promise<unknown> = Promise.resolve()

function askResident(request: { argv: string[]; cwd: string }): Promise<Ended> {
  if (!resident) {
    resident = spawn(process.execPath, [KELM, '-P', 'service', 'run', '--stdio'])
    resident.unref()
    afterAll(() => void resident?.kill())
  }
  const engine = resident
  const ended = last.then(async () => {
    let out = ''
    let errors = ''
    const onOut = (text: Buffer) => (out += text)
    const onError = (text: Buffer) => (errors += text)
    engine.stdout.on('data', onOut)
    engine.stderr.on('data', onError)
    engine.stdin.write(`${JSON.stringify(request)}\n`)
    while (!DONE.test(out)) await once(engine.stdout, 'data')
    // What the run said on the other stream was written before, and is there at the latest in the next turn of the loop.
    await others()
    await others()
    engine.stdout.off('data', onOut)
    engine.stderr.off('data', onError)
    const said = out.replace(DONE, '').replace(/^.*"kelmStdioReady".*\n/, '')
    return { status: Number(DONE.exec(out)?.[1]), out: (said + errors).trim() }
  })
  last = ended
  return ended
}

const DONE = /\{"tagName":"kelmStdioDone","data":\{"status":(\d+)\}\}\n$/

export type EngineCopy = {
  root: string
  /** Writes files; null deletes one. */
  write(files: Record<string, string | null>): void
  read(path: string): string
  /** The names in a folder of the copy, without the engine's own. */
  names(folder?: string): string[]
  run(...args: string[]): Promise<Ended>
  /** As `run`, with the vault. */
  online(token: string, ...args: string[]): Promise<Ended>
  /** Writes files and saves every change; answers the save's id. */
  save(message: string, files?: Record<string, string | null>): Promise<string>
  /** The data of the JSON records of one kind. */
  records(kind: string, ...args: string[]): Promise<Record<string, unknown>[]>
}

export function engineCopy(root = tempFolder('copy')): EngineCopy {
  const run = (...args: string[]) => kelm(root, args)
  const write = (files: Record<string, string | null>) => writeFiles(root, files)
  return {
    root,
    write,
    run,
    read: path => readFileSync(join(root, path), 'utf8'),
    names: (folder = '') =>
      readdirSync(join(root, folder))
        .filter(name => name !== '.quarn')
        .sort(),
    online: (token, ...args) => kelm(root, args, { token }),
    async save(message, files = {}) {
      write(files)
      await run('stage', '.', '--scan')
      const { out } = await run('--identity', 'Ann <ann@example.com>', 'commit', message)
      const id = /^Signature : (\w{64})$/m.exec(out)?.[1]
      if (!id) throw new Error(`"${message}" was not saved: ${out}`)
      return id
    },
    records: async (kind, ...args) => recordsOf(kind, await run('--json', ...args)),
  }
}

export function recordsOf(kind: string, { out }: Ended): Record<string, unknown>[] {
  const lines = out.split('\n').filter(line => line.includes(`"tagName":"${kind}"`))
  return lines.map(line => (JSON.parse(line) as { data: Record<string, unknown> }).data)
}

/** A copy of a new project, which stands on `main` without a save. */
export async function newProject(address = 'velloran://127.0.0.1:9/project'): Promise<EngineCopy & { id: string }> {
  const copy = engineCopy()
  const id = /^Repository (\w{32})$/m.exec((await copy.run('repository', 'create', address)).out)?.[1]
  if (!id) throw new Error('no repository was made')
  return { ...copy, id }
}

/** A vault token for one repository and those linked into it, or for the whole account. */
export async function vaultToken(
  cloud: TestCloud,
  credential: string,
  repository = '',
  also?: string[],
): Promise<string> {
  const answer = await fetch(`${cloud.env.VELLORAN_HUB_ORIGIN}/token/scoped`, {
    method: 'POST',
    headers: { authorization: `Bearer ${credential}`, 'content-type': 'application/json' },
    body: JSON.stringify({ repository, machine: 'test', ...(also ? { also } : {}) }),
  })
  return ((await answer.json()) as { token: string }).token
}
