import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { windowsFolder } from '../base/run-program.ts'
import { resourcesFolder } from './resources-folder.ts'

/** The names under which one install lives, so that two can stand side by side on one machine. */
type Identity = {
  kind: 'real' | 'vesk'
  appId: string
  productName: string
  appExe: string
  engineExe: string
  hotkeysExe: string
  service: string
  pipe: string
  engineData: string
  knowledgeData: string
  appData: string
  protocol: string
  hotkeysRunValue: string
  mcpServerName: string
  explorerVerb: string
  engineRunValue: string
  cliDir: string
  updaterCacheDir: string
  uninstallTouchesAgentTools: boolean
}

export const REAL: Identity = {
  kind: 'real',
  appId: 'com.velloran.desktop',
  productName: 'Velloran',
  appExe: 'Velloran.exe',
  engineExe: 'VelloranFiles.exe',
  hotkeysExe: 'velloran-hotkeys.exe',
  service: 'VelloranFiles',
  pipe: '\\\\.\\pipe\\VelloranFiles',
  engineData: 'VelloranFiles',
  knowledgeData: 'VelloranKnowledge',
  appData: 'velloran',
  protocol: 'velloran',
  hotkeysRunValue: 'VelloranHotkeys',
  mcpServerName: 'velloran',
  explorerVerb: 'Velloran',
  engineRunValue: 'VelloranEngine',
  cliDir: 'Velloran',
  updaterCacheDir: 'velloran-desktop-updater',
  uninstallTouchesAgentTools: true,
}

export const VESK: Identity = {
  kind: 'vesk',
  appId: 'com.velloran.desktop.vesk',
  productName: 'Velloran Vesk',
  appExe: 'VelloranVesk.exe',
  engineExe: 'VelloranFilesVesk.exe',
  hotkeysExe: 'velloran-hotkeys-vesk.exe',
  service: 'VelloranFilesVesk',
  pipe: '\\\\.\\pipe\\VelloranFilesVesk',
  engineData: 'VelloranFilesVesk',
  knowledgeData: 'VelloranKnowledgeVesk',
  appData: 'velloran-vesk',
  protocol: 'velloran-vesk',
  hotkeysRunValue: 'VelloranHotkeysVesk',
  mcpServerName: 'velloran-vesk',
  explorerVerb: 'VelloranVesk',
  engineRunValue: 'VelloranEngineVesk',
  cliDir: 'VelloranVesk',
  updaterCacheDir: 'velloran-vesk-updater',
  uninstallTouchesAgentTools: false,
}

const IDENTITY_FILE = 'identity.json'

let chosen: Identity | undefined

/** The record this process runs under, chosen on first use. Throws when the install's identity file is unreadable. */
export function identity(): Identity {
  chosen ??= identityFrom(identityCandidates())
  return chosen
}

/** The install that may stand beside this one. */
export function otherInstall(): Identity {
  return identity().kind === 'vesk' ? REAL : VESK
}

/** Where an install says which one it is; the ordinary one has no such file. */
function identityCandidates(): string[] {
  return [join(resourcesFolder(), 'velloran', IDENTITY_FILE)]
}

/** The identity that the first existing candidate names; the ordinary one when none exists. */
export function identityFrom(candidates: string[]): Identity {
  for (const path of candidates) {
    if (!path) continue
    const text = readIfThere(path)
    if (text === undefined) continue
    const member = identityMember(path, text)
    if (member === 'vesk') return VESK
    throw new Error(`${path}: the install's identity names ${JSON.stringify(member)}; only "vesk" may be written there`)
  }
  return REAL
}

/** The machine-wide data folder of the file-search service. */
export function engineDataDir(): string {
  return `${process.env.ProgramData || 'C:\\ProgramData'}\\${identity().engineData}`
}

/** The file-search service's folder in the system account's profile. */
export function engineSystemDir(): string {
  return `${windowsFolder()}\\System32\\config\\systemprofile\\AppData\\Local\\${identity().engineData}`
}

/** What the file-search service's command line ends in when it is installed. */
export function engineArgs(): string {
  return identity().kind === 'vesk' ? ' --identity vesk' : ''
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw new Error(`${path}: the install's identity cannot be read (${(error as Error).message})`)
  }
}

function identityMember(path: string, text: string): unknown {
  try {
    return (JSON.parse(text) as { identity?: unknown } | null)?.identity
  } catch {
    throw new Error(`${path}: the install's identity is not JSON`)
  }
}

export function resetForTests(): void {
  chosen = undefined
}
