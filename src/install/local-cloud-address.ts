import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { getBaseDataDir } from './base-data-folder.ts'
import { scriptEnvironment } from './run-as-script.ts'

/** The program of the cloud that `quarn start` runs. Built programs lie three folders deep in a checkout. */
export const LOCAL_CLOUD = join(import.meta.dirname, '../../../bin/cloud')

export function localCloudFolder(): string {
  return join(getBaseDataDir(), 'local-cloud')
}

export function addressFile(): string {
  return join(localCloudFolder(), 'addresses')
}

/** Where the addresses stand of somebody else's cloud that this person was let into. */
export function joinedFile(): string {
  return join(getBaseDataDir(), 'joined-cloud')
}

/** The variables that point a process at the cloud on this machine. */
export const localAddresses = (): Record<string, string> => addressesIn(addressFile())

export function addressesIn(file: string): Record<string, string> {
  if (!existsSync(file)) return {}
  return Object.fromEntries(
    Array.from(readFileSync(file, 'utf8').matchAll(/^export (\w+)=(.*)$/gm), ([, name, value]) => [name, value]),
  )
}

/** Runs a command of that cloud, which only its owner can: it works on the cloud's own folder. Answers what it prints. */
export async function askLocalCloud(command: string, ...words: string[]): Promise<string> {
  const all = [LOCAL_CLOUD, command, '--data', localCloudFolder(), ...words]
  const { stdout } = await promisify(execFile)(process.execPath, all, { env: scriptEnvironment(), windowsHide: true })
  return stdout.trim()
}
