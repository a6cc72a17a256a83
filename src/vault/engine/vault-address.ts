import { existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { writeFileAtomic } from '../../base/replace-file.ts'
import { foreignAddressRefusal, keptOrigins } from '../cloud/origins.ts'
import { remotesInConfig } from '../rules/engine-config.ts'
import { copyAround, DOT, DOT_KELM, hasDot } from './vault-paths.ts'
import { verbIndex } from './verbs.ts'

const ADDRESS = /^[a-z][a-z0-9+.-]*:\/\//i
const REMOTE = /^([ \t]*remote_url[ \t]*=[ \t]*")[^"\\]*(".*)$/gm
const UNREADABLE = 'its configuration names the vault in a form this build does not read'

/** The address of the vault a copy belongs to. */
export function vaultBaseFor(root: string): string {
  return remoteUrlIn(join(root, DOT, 'config.toml')) ?? keptOrigins().vault
}

function remoteUrlIn(configFile: string): string | undefined {
  try {
    return remotesInConfig(readRegularFile(configFile).toString())?.[0]?.replace(/\/+$/, '') || undefined
  } catch {
    return undefined
  }
}

/**
 * Why a run may not talk to the vault it would talk to, or null. The run carries the vault token to the address in the
 * copy's configuration, which may have come from anyone, or to one among its arguments.
 */
export function vaultRemoteRefusal(root: string, args: readonly string[]): string | null {
  const configured = configFilesFor(root, args).flatMap(remotesIn)
  if (configured.includes(null)) return UNREADABLE
  for (const address of [...configured, ...addressesAmong(args)]) {
    const refusal = foreignAddressRefusal(address!, 'vault')
    if (refusal !== null) return refusal
  }
  return null
}

/** Has a copy that is on no vault yet name the one in use: it may come from the time of another one. */
export function nameVaultInUse(root: string): void {
  if (foreignAddressRefusal(vaultBaseFor(root), 'vault') === null) return
  const file = join(root, DOT, 'config.toml')
  const named = readFileSync(file, 'utf8').replace(REMOTE, (_, before, after) => before + keptOrigins().vault + after)
  writeFileAtomic(file, named)
}

/**
 * Every address a configuration names as its remote; null for one in a spelling that only the engine may understand. One
 * that is gone from a copy, that a power cut left empty or full of zeros, or that was copied in part, names the vault in
 * use again.
 */
function remotesIn(file: string): (string | null)[] {
  try {
    const text = isGone(file) ? '' : readRegularFile(file).toString()
    const remotes = remotesInConfig(text)
    if (remotes?.length) return remotes
    const { vault } = keptOrigins()
    const whole = `remote_url = "${vault}"\n`
    if (!whole.startsWith(text.replace(/\0+$/, ''))) return remotes ?? [null]
    writeFileAtomic(file, whole)
    return [vault]
  } catch {
    return []
  }
}

/** Every copy was made with a configuration; the engine's second own folder may have none. */
function isGone(file: string): boolean {
  return !existsSync(file) && basename(dirname(file)) === DOT && existsSync(join(dirname(file), 'id'))
}

/** The configuration files of the copy that a run works on. */
function configFilesFor(root: string, args: readonly string[]): string[] {
  const copy = repositoryNamed(root, args) ?? copyAround(resolve(root), isEnginesCopy)
  return copy === undefined ? [] : [DOT_KELM, DOT].map(folder => join(copy, folder, 'config.toml'))
}

function repositoryNamed(root: string, args: readonly string[]): string | undefined {
  for (const [at, arg] of args.entries()) {
    if (arg.startsWith('--repository=')) return resolve(root, arg.slice('--repository='.length))
    if (arg === '--repository' && args[at + 1] !== undefined) return resolve(root, args[at + 1]!)
  }
  return undefined
}

/** A folder with the engine's second own folder alone is a copy to it, too. */
function isEnginesCopy(folder: string): boolean {
  return hasDot(folder) || existsSync(join(folder, DOT_KELM))
}

/** The arguments that are addresses. A save's message is text, also when it begins with one. */
function addressesAmong(args: readonly string[]): string[] {
  const verb = verbIndex(args)
  return args.filter(
    (arg, at) => ADDRESS.test(arg) && args[at - 1] !== '--message' && !(args[verb] === 'commit' && at === verb + 1),
  )
}
