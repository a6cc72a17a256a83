import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { desktopPlatform } from '../../install/desktop-platform.ts'

declare const __BUILD_STAMP__: string | undefined

/** "release" in a release build; anything else is a build that may still talk to servers on this machine. */
const BUILD_STAMP = typeof __BUILD_STAMP__ === 'string' ? __BUILD_STAMP__ : 'unstamped'

const DOMAIN = 'velloran.example'

/** Where the maker's cloud answers. The vault is named in the engine's own scheme. */
export const PRODUCTION = {
  auth: `https://www.${DOMAIN}`,
  api: `https://api.${DOMAIN}`,
  share: `https://share.${DOMAIN}`,
  hub: `https://hub.${DOMAIN}`,
  vault: `vellorans://vault.${DOMAIN}`,
  uiManifest: `https://downloads.${DOMAIN}/ui/latest.json`,
} as const

const OUR_HOSTS: ReadonlySet<string> = new Set([
  DOMAIN,
  ...['www', 'api', 'share', 'hub', 'vault', 'edge', 'downloads'].map(name => `${name}.${DOMAIN}`),
])

export type AddressKind = 'web' | 'vault'

const SCHEMES: Record<AddressKind, { tls: string; plain: string }> = {
  web: { tls: 'https:', plain: 'http:' },
  vault: { tls: 'vellorans:', plain: 'velloran:' },
}

export const authOrigin = (): string => fromEnv('VELLORAN_AUTH_ORIGIN', PRODUCTION.auth, 'web')
const linkOrigin = (): string => fromEnv('VELLORAN_LINK_ORIGIN', authOrigin(), 'web')
export const shareOrigin = (): string => fromEnv('VELLORAN_SHARE_ORIGIN', PRODUCTION.share, 'web')
const hubOrigin = (): string => fromEnv('VELLORAN_HUB_ORIGIN', PRODUCTION.hub, 'web')
const vaultUrl = (): string => fromEnv('VELLORAN_VAULT_URL', PRODUCTION.vault, 'vault')
export const censusOrigin = (): string => fromEnv('VORNIDE_API_BASE', apiOrigin(), 'web')
export const uiManifestUrl = (): string => fromEnv('VELLORAN_UI_MANIFEST', PRODUCTION.uiManifest, 'web')
export const uiUrl = (usual: string): string => fromEnv('VELLORAN_URL', usual, 'web')

/** The API follows the site onto this machine, so that one variable moves a development setup. */
export function apiOrigin(): string {
  const site = authOrigin()
  return fromEnv('VELLORAN_API_ORIGIN', isLoopback(hostOf(site)) ? site : PRODUCTION.api, 'web')
}

type KeptOrigins = { auth: string; share: string; link: string; hub: string; vault: string }

let kept: KeptOrigins | undefined

/** The origins that stay for the life of the process, taken when first needed. */
export function keptOrigins(): KeptOrigins {
  kept ??= { auth: authOrigin(), share: shareOrigin(), link: linkOrigin(), hub: hubOrigin(), vault: vaultUrl() }
  return kept
}

/** The vault as plain requests reach it; its sockets lie at the same place. */
export function vaultHttpsBase(): string {
  return keptOrigins()
    .vault.replace(/^vellorans:/i, 'https:')
    .replace(/^velloran:/i, 'http:')
    .replace(/\/+$/, '')
}

const warned = new Set<string>()

function fromEnv(variable: string, usual: string, kind: AddressKind): string {
  const value = (process.env[variable] ?? '').trim()
  if (value === '') return usual
  const refusal = addressRefusal(value, kind)
  if (refusal === null) return value.replace(/\/+$/, '')
  if (!warned.has(variable)) {
    warned.add(variable)
    console.warn(`velloran: ignoring ${variable}: ${refusal}`)
  }
  return usual
}

/** Why this build may not talk to an address, or null when it may. */
export function addressRefusal(address: string, kind: AddressKind): string | null {
  const url = parsed(address)
  if (!url) return 'that is not an address'
  const shown = url.host || 'an address with no host'
  if (url.username !== '' || url.password !== '') {
    return `${shown} carries a user name or password in the address, and this build never sends one`
  }
  const host = plainHost(url.hostname)
  const { tls, plain } = SCHEMES[kind]
  const ours = OUR_HOSTS.has(host)
  if (ours && url.protocol === tls) return null
  if (isLoopback(host) && isDevelopmentBuild() && (url.protocol === tls || url.protocol === plain)) return null
  if (ours) {
    return `${shown} is Velloran's, but over ${url.protocol.replace(/:$/, '')}: this build talks to it only over TLS`
  }
  return `${shown} is not one of Velloran's hosts: this build talks only to them`
}

/**
 * The same for an address that came from outside: a link, or a copy's configuration. Whatever else listens on this
 * machine is not the cloud in use, and gets no token.
 */
export function foreignAddressRefusal(address: string, kind: AddressKind): string | null {
  const refusal = addressRefusal(address, kind)
  const url = parsed(address)
  if (refusal !== null || !url || !isLoopback(plainHost(url.hostname))) return refusal
  const { vault, ...web } = keptOrigins()
  const inUse = (kind === 'vault' ? [vault] : Object.values(web)).map(parsed)
  if (inUse.some(ours => ours?.protocol === url.protocol && ours.host === url.host)) return null
  return `${url.host} is not the cloud that this program uses now`
}

/** Why an address may not be handed to the system's browser, or null when it may. */
export function browserUrlRefusal(address: string): string | null {
  const url = parsed(address)
  if (!url) return 'that is not an address'
  if (['http:', 'https:', 'mailto:'].includes(url.protocol)) return null
  return `a ${url.protocol.replace(/:$/, '')} address is not a web page: only http, https and mailto open from here`
}

let developmentBuild: boolean | undefined

/** Whether servers on this machine may stand in for the cloud; decided once. */
export function isDevelopmentBuild(): boolean {
  developmentBuild ??= BUILD_STAMP !== 'release' && !(desktopPlatform()?.isPackaged ?? !runsFromCheckout())
  return developmentBuild
}

function runsFromCheckout(): boolean {
  const folder = import.meta.dirname
  return existsSync(join(folder, '../../..', 'src/vault/cloud/origins.ts'))
}

function parsed(address: string): URL | null {
  try {
    return new URL(address.trim())
  } catch {
    return null
  }
}

function hostOf(address: string): string {
  return plainHost(parsed(address)?.hostname ?? '')
}

function plainHost(name: string): string {
  return name
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.$/, '')
}

const isLoopback = (host: string): boolean => host === 'localhost' || host === '127.0.0.1' || host === '::1'

export function resetForTests(): void {
  kept = undefined
  developmentBuild = undefined
  warned.clear()
}
