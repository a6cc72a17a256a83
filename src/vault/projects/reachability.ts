import { setTimeout as sleep } from 'node:timers/promises'
import { withTimeLimit } from '../../base/time-limit.ts'
import { clientHeaders } from '../cloud/client-identity.ts'
import { addressRefusal } from '../cloud/origins.ts'
import { vaultBaseFor } from '../engine/vault-paths.ts'

const REACHED_KEPT_MS = 10_000
const UNREACHED_KEPT_MS = 5000
const PROBE_MS = 5000
const SECOND_TRY_MS = 250

export type Probe = { ok: true } | { ok: false; why: string }

const probed = new Map<string, { at: number; probe: Probe }>()
let ending = new AbortController()

/** Gives up every look that is under way: a process that has answered does not wait for a silent host. */
export function endProbes(): void {
  ending.abort()
}

/**
 * Whether the host of a project's vault answers at all. True also for an address that no run would use, so that the
 * run itself tells why.
 */
export async function vaultReachable(root: string): Promise<boolean> {
  const base = vaultBaseFor(root)
  const url = addressRefusal(base, 'vault') === null ? parsed(base) : undefined
  if (!url?.host) return true
  const kept = probed.get(url.host)
  if (kept && Date.now() - kept.at < (kept.probe.ok ? REACHED_KEPT_MS : UNREACHED_KEPT_MS)) return kept.probe.ok
  const probe = await probeHost(url.host, url.protocol !== 'velloran:')
  probed.set(url.host, { at: Date.now(), probe })
  return probe.ok
}

/** What the vault was asked for, or nothing once its host turns out to be silent: the request itself waits longer. */
export function unlessSilent<Answer>(root: string, asked: Promise<Answer>): Promise<Answer | undefined> {
  return Promise.race([asked, vaultReachable(root).then(reached => (reached ? asked : undefined))])
}

/** Why the last look for a project's vault failed. */
export function unreachableWhy(root: string): string | undefined {
  const probe = probed.get(parsed(vaultBaseFor(root))?.host ?? '')?.probe
  return probe?.ok === false ? probe.why : undefined
}

/** Asks a host for a sign of life, twice. Any answer is one. */
export async function probeHost(host: string, tls = true): Promise<Probe> {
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
  probed.clear()
  ending = new AbortController()
}
