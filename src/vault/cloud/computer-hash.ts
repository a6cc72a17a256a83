/*
 * Derives a hash for the computer and pairs it with an optional container mark. The text behind
 * the hash comes from the first source that has one: an environment override, the operating
 * system's own id, then host name, platform, architecture and network card. The hash is worked out
 * once per process, while the container mark is read at each call.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { arch, hostname, networkInterfaces } from 'node:os'
import { readableText } from '../../base/readable-text.ts'
import { systemProgram } from '../../base/run-program.ts'

const QUERY_MS = 3000

/**
 * Holds the promise, not the finished hash, so calls that overlap share one query; a later change
 * of the override goes unnoticed.
 */
let known: Promise<string> | undefined

/** This computer, hashed: the hub counts computers by it. */
function computerHash(): Promise<string> {
  known ??= machineText().then(text => createHash('sha256').update(`quarn-computer|${text}`).digest('hex'))
  return known
}

/** What a token request tells of the computer it comes from. */
export async function mintComputer(): Promise<{ machine: string; container?: string }> {
  const container = (process.env.VELLORAN_CONTAINER_MARK ?? '').trim()
  return { machine: await computerHash(), ...(container === '' ? {} : { container }) }
}

async function machineText(): Promise<string> {
  const given = (process.env.VELLORAN_MACHINE_FP ?? '').trim()
  return given === '' ? ((await systemId(process.platform)) ?? hostText()) : `override|${given}`
}

/** The identity that the operating system gives the computer. */
async function systemId(platform: NodeJS.Platform): Promise<string | undefined> {
  if (platform === 'win32') {
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography'
    const guid = /REG_SZ\s+([0-9a-f-]{36})/i.exec(
      await outputOf(systemProgram('reg', platform), ['query', key, '/v', 'MachineGuid']),
    )?.[1]
    return guid && `win:${guid.toLowerCase()}`
  }
  if (platform === 'darwin') {
    const listing = await outputOf('ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'])
    const uuid = /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(listing)?.[1]
    return uuid && `mac:${uuid.toLowerCase()}`
  }
  // An empty first file falls through to the second, because || passes over '' as well as
  // undefined.
  const id = machineIdIn('/etc/machine-id') || machineIdIn('/var/lib/dbus/machine-id')
  return id ? `linux:${id}` : undefined
}

function hostText(): string {
  const addresses = Object.values(networkInterfaces()).flatMap(list => list ?? [])
  const card = addresses.find(({ internal, mac }) => !internal && mac !== '00:00:00:00:00:00')
  return [hostname(), process.platform, arch(), card?.mac ?? ''].join('|')
}

function outputOf(program: string, args: string[]): Promise<string> {
  return new Promise(resolve => {
    // A program that fails or runs past QUERY_MS gives '' instead of an error; the patterns in
    // systemId then match nothing and hostText takes over.
    execFile(program, args, { timeout: QUERY_MS, windowsHide: true }, (error, out) => resolve(error ? '' : out))
  })
}

const machineIdIn = (file: string) => readableText(file)?.trim()
