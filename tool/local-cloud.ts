import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, rmSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { withHeldFileLock } from '../src/base/file-lock.ts'
import { privateDir, writePrivate } from '../src/base/replace-file.ts'
import { keyNamedBy } from '../src/base/server-proof.ts'
import {
  addressesIn,
  addressFile,
  askLocalCloud,
  joinedFile,
  LOCAL_CLOUD,
  localCloudFolder,
} from '../src/install/local-cloud-address.ts'
import { fetchFromCloud } from '../src/vault/cloud/ask-cloud.ts'
import { clientHeaders } from '../src/vault/cloud/client-identity.ts'
import { isDevelopmentBuild } from '../src/vault/cloud/origins.ts'

const ADDRESS = /^VELLORAN_((AUTH|API|LINK|SHARE|HUB)_ORIGIN|VAULT_URL)$/
const LOOK_MS = 2000
const FIRST_MS = 30_000
const AGAIN_MS = 5000

let local = false
/** What points this process at its cloud, where nobody else has. */
let addresses: Record<string, string> = {}
/** The cloud, when this process started it. */
let running: ChildProcess | undefined
let isKept = false

/**
 * A development build without a cloud address of its own uses the cloud that `quarn start` runs on this machine. Its
 * addresses stay the same for as long as its data folder lives, also while it does not run. Whoever was let into somebody
 * else's uses that.
 */
export async function pointAtLocalCloud(): Promise<void> {
  if (!isDevelopmentBuild() || !existsSync(LOCAL_CLOUD)) return
  const isJoined = existsSync(joinedFile())
  const file = isJoined ? joinedFile() : addressFile()
  const given = Object.keys(process.env).filter(name => ADDRESS.test(name) && process.env[name])
  // Programs that `quarn start` has started got the addresses from it.
  const known = addressesIn(file)
  if (!given.every(name => process.env[name] === known[name])) return
  local = !isJoined
  // Projects made before the first start must know the address, too.
  if (!existsSync(file)) await settleAddress()
  addresses = addressesIn(file)
  for (const [name, value] of Object.entries(addresses)) process.env[name] ||= value
}

export const cloudAddresses = (): Record<string, string> => addresses

/** After this person was let into another cloud, or has left it. */
export async function pointAnew(): Promise<void> {
  forgetAddresses()
  await pointAtLocalCloud()
}

function forgetAddresses(): void {
  for (const name of Object.keys(addresses)) delete process.env[name]
}

/**
 * Points this process at the cloud that somebody was invited to, and answers their key of it. `keep` has all later ones go
 * there, too.
 */
export function joinCloud(invitation: string): { key: string; keep(): void } | undefined {
  const [, port, key = ''] = /^(\d{1,5})-(\w+)$/.exec(invitation) ?? []
  const proof = keyNamedBy(key)
  if (!port || !proof) return undefined
  forgetAddresses()
  const origin = `http://127.0.0.1:${port}`
  addresses = {
    VELLORAN_AUTH_ORIGIN: origin,
    VELLORAN_HUB_ORIGIN: origin,
    VELLORAN_SHARE_ORIGIN: origin,
    VELLORAN_VAULT_URL: `velloran://127.0.0.1:${port}`,
    VELLORAN_CLOUD_KEY: proof,
  }
  Object.assign(process.env, addresses)
  const lines = Object.entries(addresses).map(([name, value]) => `export ${name}=${value}\n`)
  return { key, keep: () => writePrivate(joinedFile(), lines.join('')) }
}

/** Goes back to the cloud on this machine. Answers whether it was another one that this person was invited to. */
export function leaveCloud(): boolean {
  const wasInvited = existsSync(joinedFile())
  rmSync(joinedFile(), { force: true })
  return wasInvited
}

/** The first cloud that listens here chooses the address for all that follow. */
async function settleAddress(): Promise<void> {
  privateDir(localCloudFolder())
  const first = async () => {
    if (!existsSync(addressFile())) running = await runCloud()
  }
  await withHeldFileLock(addressFile(), first, FIRST_MS)
}

/** Whether this process talks to the cloud on this machine. */
export function usesLocalCloud(): boolean {
  return local
}

/**
 * Starts the cloud on this machine, unless it runs already, and again whenever it has ended or could not start. It ends
 * with this process, however that ends.
 */
export async function keepLocalCloud(): Promise<void> {
  try {
    await startLocalCloud()
  } finally {
    if (!isKept) void startAgain()
    isKept = true
  }
}

async function startAgain(): Promise<never> {
  for (;;) {
    await wait(AGAIN_MS, undefined, { ref: false })
    if (!isOurs()) await startLocalCloud().catch(() => {})
  }
}

async function startLocalCloud(): Promise<void> {
  if (!(await localCloudRuns())) running = await runCloud()
}

/** Whether this process has started the cloud that runs now. */
function isOurs(): boolean {
  return running !== undefined && running.exitCode === null && running.signalCode === null
}

async function localCloudRuns(): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(LOOK_MS)
    const answer = await fetchFromCloud(`${process.env.VELLORAN_AUTH_ORIGIN}/`, {
      method: 'HEAD',
      headers: clientHeaders(),
      signal,
    })
    // Another program that has the port would answer with a page, or that it has none.
    return answer.status === 204
  } catch {
    return false
  }
}

/** Ends the cloud that this process started. */
export async function endLocalCloud(): Promise<void> {
  if (!isOurs()) return
  const ended = once(running!, 'exit')
  running!.kill()
  await ended
}

/** Makes an account of the cloud on this machine, or finds it, and answers a credential of it. */
export function localCredential(name: string, email: string): Promise<string> {
  return askLocalCloud('account', '--', name, email)
}

async function runCloud(): Promise<ChildProcess> {
  const cloud = spawn(process.execPath, [LOCAL_CLOUD, '--data', localCloudFolder(), '--env', addressFile()], {
    // A group of its own: Ctrl+C reaches this process, which ends the cloud last.
    detached: true,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  let error = ''
  cloud.stderr!.on('data', text => (error += text))
  // It prints one line once it listens.
  await Promise.race([once(cloud.stdout!, 'data'), once(cloud, 'close')])
  if (cloud.exitCode !== null) throw new Error(`the cloud on this machine did not start: ${error.trim()}`)
  return cloud
}
