import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect } from 'vitest'
import { accountByEmail, makeAccount } from '../../stand-ins/cloud/accounts.ts'
import { type CloudState, openCloudState } from '../../stand-ins/cloud/cloud-state.ts'
import { projectAt, projectsCalled, shareProject } from '../../stand-ins/cloud/projects.ts'
import { newCredential } from '../../stand-ins/cloud/sign-in.ts'
import { HOUSE, newPerson, type Person } from './person.ts'
import { RESIDENT_ENGINE } from './real-copy.ts'
import { tempFolder } from './temp-folder.ts'

const PROGRAM = join(HOUSE, 'bin', 'cloud')
const START_MS = 60_000

/** What a request to the cloud looked like; `service` is site, api, hub, share or vault. */
type SeenRequest = {
  service: string | null
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  body: Record<string, unknown>
}

export type TestCloud = {
  /** Points a process at this cloud. */
  env: Record<string, string>
  origin: string
  /** The folder that it keeps everything in. */
  data: string
  /** Makes an account; its `env` signs a process in. A second call gives another credential of the same account. */
  account(name: string): { name: string; email: string; credential: string; env: Record<string, string> }
  /** Makes a team, or adds to it; members are e-mail addresses with a badge, as in "ann@example.com:admin". */
  team(name: string, ...members: string[]): string
  share(project: string, email: string, role: 'read' | 'write'): void
  /** The last letter that the cloud wrote to this address; empty without one. */
  letter(email: string): string
  /** A one-time code that switches a machine of this account on as a runner. */
  enroll(email: string): string
  /** Publishes the page in a folder as the newest interface; answers its build. */
  publishInterface(folder: string): string
  /** Interfaces are signed by another key from now on, and the one before is taken back. */
  retireInterfaceKey(): void
  /** Forces what the cloud does, see `stand-ins/cloud/test-control.ts`: rules, switches, changes. */
  rule(rule: Record<string, unknown>): Promise<void>
  switches(switches: Record<string, unknown>): Promise<void>
  change(change: string, fields: Record<string, unknown>): Promise<void>
  /** Waits until a push stands before the vault, which a rule keeps waiting. */
  pushHeld(): Promise<void>
  /** Ends the rules, and has the requests go on that they keep waiting. */
  goOn(): Promise<void>
  /** Undoes what rules and switches force, and forgets the requests seen. */
  clear(): Promise<void>
  requests(): Promise<SeenRequest[]>
  /** Kills the cloud where it stands. */
  kill(): Promise<void>
  /** Starts it again on its data folder, at the same port. */
  start(): Promise<void>
}

/** Starts a cloud of its own for this test file; it ends with the file. Needs `node tasks/run.mjs build cloud`. */
export async function startCloud(): Promise<TestCloud> {
  const data = tempFolder('cloud')
  const file = join(data, 'env')
  let running: ChildProcess | undefined
  const cloud = { env: {} as Record<string, string>, origin: '' }

  const spawned = () => {
    const child = spawn(process.execPath, [PROGRAM, '--data', data, '--env', file, '--for-tests'], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    // The channel ends the cloud with the test process, however that ends; it keeps neither of them alive.
    child.unref()
    child.channel?.unref()
    return child
  }
  const start = async () => {
    rmSync(file, { force: true })
    const end = Date.now() + START_MS
    while (!(await appears(file, (running = spawned()), end))) {
      // While it was away, another program may have got its port by chance.
      if (cloud.origin === '') throw new Error('the cloud ended instead of listening')
    }
    cloud.env = exportedLines(readFileSync(file, 'utf8'))
    cloud.origin = cloud.env.VELLORAN_AUTH_ORIGIN!
  }
  const kill = async () => {
    if (!running || running.exitCode !== null || running.signalCode !== null) return
    const ended = once(running, 'exit')
    running.kill('SIGKILL')
    await ended
  }
  const command = (...args: string[]) => {
    return execFileSync(process.execPath, [PROGRAM, ...args, '--data', data], { encoding: 'utf8' }).trim()
  }
  /** As such a command does, which would take a process. */
  const change = <Made>(make: (state: CloudState) => Made): Made => {
    const state = openCloudState(data)
    try {
      return state.transaction(() => make(state)).immediate()
    } finally {
      state.close()
    }
  }
  const control = async (route: string, body?: Record<string, unknown>): Promise<Record<string, unknown>> => {
    const request = body && {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    }
    const response = await fetch(`${cloud.env.VELLORAN_CLOUD_CONTROL}/${route}`, request)
    const answer = (await response.json()) as Record<string, unknown>
    if (!response.ok) throw new Error(`the cloud refused ${route}: ${answer.error}`)
    return answer
  }

  const requests = async () => (await control('requests')).requests as SeenRequest[]

  afterAll(kill)
  await start()
  return {
    get env() {
      return cloud.env
    },
    get origin() {
      return cloud.origin
    },
    data,
    account(name) {
      const email = `${name.toLowerCase()}@example.com`
      const credential = change(state => newCredential(state, makeAccount(state, name, email).id))
      return { name, email, credential, env: { ...cloud.env, VELLORAN_TOKEN: credential } }
    },
    team: (name, ...members) => command('team', name, ...members),
    letter(email) {
      const folder = join(data, 'letters')
      const letters = existsSync(folder) ? readdirSync(folder).sort() : []
      const texts = letters.map(name => readFileSync(join(folder, name), 'utf8'))
      return texts.findLast(text => text.startsWith(`To: ${email}\n`)) ?? ''
    },
    enroll: email => command('enroll', email),
    share(project, email, role) {
      change(state => {
        const { id } = projectAt(state, project) ?? projectsCalled(state, project)[0]!
        shareProject(state, id, accountByEmail(state, email)!.id, role)
      })
    },
    publishInterface: folder => command('interface', folder),
    retireInterfaceKey: () => void command('retire-interface-key'),
    rule: async rule => void (await control('rules', rule)),
    switches: async switches => void (await control('switches', switches)),
    change: async (change, fields) => void (await control(`change/${change}`, fields)),
    pushHeld: () =>
      expect.poll(requests).toContainEqual(expect.objectContaining({ path: expect.stringMatching('/land$') })),
    goOn: async () => void (await control('go-on', {})),
    clear: async () => void (await control('clear', {})),
    requests,
    kill,
    start,
  }
}

/** Waits until the cloud listens; false when it ended instead. */
async function appears(file: string, running: ChildProcess, end: number): Promise<boolean> {
  for (; !existsSync(file); await wait(20)) {
    if (Date.now() > end) throw new Error('the cloud did not listen in time')
    if (running.exitCode !== null) return false
  }
  return true
}

function exportedLines(text: string): Record<string, string> {
  return Object.fromEntries([...text.matchAll(/^export (\w+)=(.*)$/gm)].map(([, name, value]) => [name!, value!]))
}

/** A person with an account of this cloud; `become` lets the test's own process be theirs. */
export function member(cloud: TestCloud, name: string): Person {
  const person = newPerson(name)
  return { ...person, env: { ...person.env, ...cloud.account(name).env, ...RESIDENT_ENGINE } }
}
