import { spawn } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** How often each verb was killed at work, and how often it was done before. */
type Kills = Record<Verb, { killed: number; done: number }>
type Verb = 'stage' | 'commit' | 'push' | 'sync' | 'clone'

type KillLoop = {
  /** An empty folder to work in. */
  folder: string
  program: string
  /** Points at a running cloud. */
  env: Record<string, string>
  credential: string
  kills: number
}

/**
 * Saves, sends and receives a project while the engine is killed at random moments. After each kill the copy must
 * answer, no save may be lost or half there, and every file must be one that a person wrote or a save holds. Throws at
 * the first that is not.
 */
export async function killLoop({ folder, program, env, credential, kills }: KillLoop): Promise<Kills> {
  const counts = Object.fromEntries(VERBS.map(verb => [verb, { killed: 0, done: 0 }])) as Kills
  const took = new Map<Verb, number>(VERBS.map(verb => [verb, 300]))
  const [ann, bob, third] = ['ann', 'bob', 'third'].map(name => join(folder, name)) as [string, string, string]
  const vault = env.VELLORAN_VAULT_URL!
  const killed = () => VERBS.reduce((sum, verb) => sum + counts[verb].killed, 0)

  let token = ''
  const kelm = (cwd: string, args: string[], killAfterMs?: number) => run(program, cwd, args, token, killAfterMs)
  const must = async (cwd: string, ...args: string[]) => {
    const started = Date.now()
    const ended = await kelm(cwd, args)
    if (took.has(args[0] as Verb)) took.set(args[0] as Verb, Date.now() - started)
    if (ended.status !== 0) throw new Error(`kelm ${args.join(' ')} failed after ${killed()} kills: ${ended.out}`)
    return ended.out
  }
  /** Kills the verb at some moment of its usual time, and says whether it was done before. */
  const interrupt = async (verb: Verb, cwd: string, ...args: string[]) => {
    const ended = await kelm(cwd, args, Math.random() * took.get(verb)! * 1.1)
    if (ended.killed) counts[verb].killed++
    else counts[verb].done++
  }

  mkdirSync(ann)
  token = await mint(env, credential, '')
  const id = /Repository (\w+)/.exec(await must(ann, 'repository', 'create', `${vault}/killed`))![1]!
  await must(ann, 'repository', 'create', `${vault}/killed`, '--id', id)
  // More than one part of the engine's store, so that a file can be cut in its middle.
  writeFileSync(join(ann, 'large.bin'), randomBytes(9_000_000))
  edit(ann, 0)

  for (let round = 1; killed() < kills; round++) {
    token = await mint(env, credential, id)
    edit(ann, round)
    const wanted = filesIn(ann)
    await interrupt('stage', ann, 'stage', '.', '--scan')
    same(wanted, filesIn(ann), 'a killed stage')
    await must(ann, 'status')
    await must(ann, 'stage', '.', '--scan')

    const message = `round ${round}`
    await interrupt('commit', ann, 'commit', message)
    if (!(await must(ann, 'history', '1')).endsWith(message)) await must(ann, 'commit', message)
    await checkSave(must, ann, wanted, round)

    await interrupt('push', ann, 'push')
    await must(ann, '--offline', 'status')
    await must(ann, 'push')

    if (round === 1) await must(folder, 'clone', `${vault}/${id}`, bob)
    const before = filesIn(bob)
    writeFileSync(join(bob, 'note.txt'), `unsaved ${round}`)
    await interrupt('sync', bob, 'sync')
    await must(bob, '--offline', 'status')
    const unsaved = readFileSync(join(bob, 'note.txt'), 'utf8')
    if (unsaved !== `unsaved ${round}`) throw new Error('a killed sync lost an unsaved file')
    rmSync(join(bob, 'note.txt'))
    for (const [path, hash] of filesIn(bob)) {
      if (hash !== before.get(path) && hash !== wanted.get(path)) throw new Error(`a killed sync damaged ${path}`)
    }
    await must(bob, 'sync')
    same(wanted, filesIn(bob), 'a sync after a killed one')

    await interrupt('clone', folder, 'clone', `${vault}/${id}`, third)
    if (existsSync(join(third, '.quarn', 'id'))) await must(third, 'sync', '@LATEST', '--reset')
    else {
      rmSync(third, { recursive: true, force: true })
      await must(folder, 'clone', `${vault}/${id}`, third)
    }
    same(wanted, filesIn(third), 'a copy completed after a killed clone')
    rmSync(third, { recursive: true, force: true })
  }
  return counts
}

const VERBS: Verb[] = ['stage', 'commit', 'push', 'sync', 'clone']

type Ended = { status: number | null; killed: boolean; out: string }

function run(program: string, cwd: string, args: string[], token: string, killAfterMs?: number): Promise<Ended> {
  return new Promise((resolve, reject) => {
    const env = { ...process.env, VELLORAN_VAULT_JWT: token }
    const child = spawn(process.execPath, [program, '--non-interactive', ...args], {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const kill = killAfterMs === undefined ? undefined : setTimeout(() => child.kill('SIGKILL'), killAfterMs)
    let out = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text: Buffer) => (out += text))
    child.on('error', reject)
    child.on('close', (status, signal) => {
      clearTimeout(kill)
      resolve({ status, killed: signal === 'SIGKILL', out: out.trim() })
    })
  })
}

async function mint(env: Record<string, string>, credential: string, repository: string): Promise<string> {
  const answer = await fetch(`${env.VELLORAN_HUB_ORIGIN}/token/scoped`, {
    method: 'POST',
    headers: { authorization: `Bearer ${credential}`, 'content-type': 'application/json' },
    body: JSON.stringify({ repository, machine: 'kill-loop' }),
  })
  return ((await answer.json()) as { token: string }).token
}

/** Changes, adds, moves and deletes some of the project's files. */
function edit(folder: string, round: number): void {
  const write = (path: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(
      join(folder, path),
      `${round} ${randomBytes(1000 + Math.floor(Math.random() * 40_000)).toString('hex')}`,
    )
  }
  for (let file = 0; file < (round === 0 ? 60 : 10); file++) write(`part-${file % 6}/${(file * (round + 1)) % 60}.txt`)
  write(`round/${round}.txt`)
  // Of a large file only what changed is kept and sent.
  const large = readFileSync(join(folder, 'large.bin'))
  const at = Math.floor(Math.random() * large.length)
  writeFileSync(
    join(folder, 'large.bin'),
    Buffer.concat([large.subarray(0, at), randomBytes(5000), large.subarray(at)]),
  )
  if (round < 3) return
  rmSync(join(folder, `round/${round - 2}.txt`), { force: true })
  renameSync(join(folder, `round/${round - 1}.txt`), join(folder, `round/${round - 1}-moved.txt`))
  rmSync(join(folder, `round/${round - 2}-moved.txt`), { force: true })
}

function filesIn(folder: string, below = ''): Map<string, string> {
  const files = new Map<string, string>()
  for (const entry of readdirSync(join(folder, below), { withFileTypes: true })) {
    const path = below === '' ? entry.name : `${below}/${entry.name}`
    if (entry.name === '.quarn') continue
    if (entry.isDirectory()) for (const [file, hash] of filesIn(folder, path)) files.set(file, hash)
    else
      files.set(
        path,
        createHash('sha256')
          .update(readFileSync(join(folder, path)))
          .digest('hex'),
      )
  }
  return files
}

function same(wanted: Map<string, string>, found: Map<string, string>, what: string): void {
  const paths = new Set([...wanted.keys(), ...found.keys()])
  const other = [...paths].filter(path => wanted.get(path) !== found.get(path))
  if (other.length > 0) throw new Error(`${what} left other files than it should: ${other.slice(0, 5).join(', ')}`)
}

/** The newest save holds exactly these files, and their bytes can be had. */
async function checkSave(
  must: (cwd: string, ...args: string[]) => Promise<string>,
  copy: string,
  wanted: Map<string, string>,
  round: number,
): Promise<void> {
  const list = join(dirname(copy), 'targets')
  writeFileSync(list, [...wanted.keys()].join('\n'))
  const lines = (await must(copy, '--offline', '--json', 'file', 'info', '--targets', list)).split('\n')
  const held = new Map<string, string>()
  for (const line of lines) {
    const { path, hash } = (JSON.parse(line) as { data: { path: string; hash: string } }).data
    held.set(path, hash)
  }
  same(wanted, held, `save ${round}`)
  const [path, hash] = [...wanted][Math.floor(Math.random() * wanted.size)]!
  const output = join(dirname(copy), 'written')
  await must(copy, '--offline', 'file', 'write', '--path', path, '--output', output)
  if (createHash('sha256').update(readFileSync(output)).digest('hex') !== hash)
    throw new Error(`save ${round} damaged ${path}`)
}
