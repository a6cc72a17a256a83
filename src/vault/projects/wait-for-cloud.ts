import { setTimeout as sleep } from 'node:timers/promises'
import { withTimeLimit } from '../../base/time-limit.ts'
import { isRecent } from '../../base/times.ts'
import { clientHeaders } from '../cloud/client-identity.ts'
import { UNREACHABLE, UNREACHABLE_CHANGE } from '../cloud/no-cloud-words.ts'
import { foreignAddressRefusal } from '../cloud/origins.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import { beginWait } from '../turns/progress.ts'

const REACHED_KEPT_MS = 10_000
const UNREACHED_KEPT_MS = 5000
const PROBE_MS = 5000
const SECOND_TRY_MS = 250
/** How long work that needs no vault waits for a sign of life of it. */
const BRIEFLY_MS = 2000

type Probe = { ok: true } | { ok: false; why: string }

/** A look for a host, with its outcome once it has one. */
type Look = { begun: number; reached: Promise<boolean>; ended?: { at: number; probe: Probe } }

const reachMemo = new Map<string, Look>()
let ending = new AbortController()

/** Gives up every look that is under way: a process that has answered does not wait for a silent host. */
export function endProbes(): void {
  ending.abort()
}

/**
 * Whether the host of a project's vault answers at all, by a look that began after `since`. True also for an address that
 * no run would use, so that the run itself tells why.
 */
export async function vaultReachable(root: string, since = 0): Promise<boolean> {
  const endWait = beginWait(WAITING)
  return reachedSince(root, since).finally(endWait)
}

/** The same for work that goes on without the vault: one that is not heard in a moment counts as away. */
export async function vaultAnswersSoon(root: string): Promise<boolean> {
  const endWait = beginWait(WAITING)
  const patience = sleep(BRIEFLY_MS, false, { ref: false })
  return Promise.race([reachedSince(root, Date.now()), patience]).finally(endWait)
}

const WAITING = 'waiting for the cloud to answer'

async function reachedSince(root: string, since: number): Promise<boolean> {
  const last = lookFor(root)
  // A host that was seen before may have gone away since. Whoever was silent is not waited for twice.
  return (await last.reached) && (last.begun >= since || lookFor(root, since).reached)
}

export type Unreached = { ok: false; code: typeof UNREACHABLE; error: string }

/** The refusal of a change that the vault makes first, when its host is silent. */
export async function unreachedRefusal(root: string): Promise<Unreached | undefined> {
  return (await vaultReachable(root)) ? undefined : { ok: false, code: UNREACHABLE, error: UNREACHABLE_CHANGE }
}

function lookFor(root: string, since = 0): Look {
  const base = vaultBaseFor(root)
  const url = foreignAddressRefusal(base, 'vault') === null ? parsed(base) : undefined
  if (!url?.host) return { begun: Date.now(), reached: Promise.resolve(true) }
  const last = reachMemo.get(url.host)
  if (last && last.begun >= since && isFresh(last)) return last
  const probing = probeHost(url.host, url.protocol !== 'velloran:')
  const look: Look = { begun: Date.now(), reached: probing.then(({ ok }) => ok) }
  reachMemo.set(url.host, look)
  void probing.then(probe => (look.ended = { at: Date.now(), probe }))
  return look
}

function isFresh({ ended }: Look): boolean {
  return !ended || isRecent(ended.at, ended.probe.ok ? REACHED_KEPT_MS : UNREACHED_KEPT_MS)
}

/** What the vault was asked for, or nothing once its host turns out to be silent: the request itself waits longer. */
export function unlessSilent<Answer>(root: string, asked: Promise<Answer>): Promise<Answer | undefined> {
  return Promise.race([asked, vaultReachable(root).then(reached => (reached ? asked : undefined))])
}

/** The same for work that goes on without the vault: it waits a moment only for a sign of life. */
export async function briefly<Answer>(root: string, asked: Promise<Answer>): Promise<Answer | undefined> {
  const { begun, reached } = lookFor(root)
  const answered = asked.then(
    () => true,
    () => true,
  )
  const patience = sleep(Math.max(0, begun + BRIEFLY_MS - Date.now()), false, { ref: false })
  return (await Promise.race([answered, reached, patience])) ? asked : undefined
}

/** Why the last look for a project's vault failed. */
export function unreachableWhy(root: string): string | undefined {
  const probe = reachMemo.get(parsed(vaultBaseFor(root))?.host ?? '')?.ended?.probe
  return probe?.ok === false ? probe.why : undefined
}

/** Asks a host for a sign of life, twice. Any answer is one. */
async function probeHost(host: string, tls = true): Promise<Probe> {
  const address = `${tls ? 'https' : 'http'}://${host}/`
  if ((await whySilent(address)) === undefined) return { ok: true }
  if (!ending.signal.aborted) await sleep(SECOND_TRY_MS)
  const why = await whySilent(address)
  return why === undefined ? { ok: true } : { ok: false, why: `HEAD ${address} failed twice (${why})` }
}

async function whySilent(address: string): Promise<string | undefined> {
  const start = Date.now()
  try {
    const request = { method: 'HEAD', headers: clientHeaders(), redirect: 'manual' } as const
    await withTimeLimit(PROBE_MS, ending.signal, signal => fetch(address, { ...request, signal }))
    return undefined
  } catch (error) {
    return `${reasonOf(error)} after ${Date.now() - start} ms`
  }
}

type Failure = { code?: unknown; message?: string; name?: string; cause?: Failure }

function reasonOf(error: unknown): string {
  const { name, cause } = error as Failure
  return String(cause?.code ?? cause?.cause?.code ?? cause?.message ?? name ?? 'failed')
}

function parsed(address: string): URL | undefined {
  return URL.canParse(address) ? new URL(address) : undefined
}

export function resetForTests(): void {
  reachMemo.clear()
  ending = new AbortController()
}
